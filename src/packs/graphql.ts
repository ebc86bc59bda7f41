import { type EntryDefinition, lineAt, type Pack } from './contract.ts'
import { codeOf, filled } from './shared/code.ts'
import { isWritten } from './shared/project.ts'
import { graphql as example } from './typescript/examples/graphql.ts'

const ROOT = '(Query|Mutation|Subscription)'
const BUILDER = new RegExp(`\\.${ROOT}\\.(\\w+)\\(\\)`)
const ROOT_OPENS = new RegExp(`\\b${ROOT}\\s*:\\s*\\{`)
const FIELD_FILE = new RegExp(`resolvers/${ROOT}/(\\w+)\\.(?:ts|js)$`)
// `order: …`, `order(_, { id }) {`, `order,`
const RESOLVER = /^\s*(?:async\s+)?(\w+)\s*(?::(?!\s*['"[\d])|\([^)]*\)\s*\{|\($|,?\s*$)/
// Permissions and the state of a client have the same form as resolvers, and so do the types of resolvers.
const NO_RESOLVERS = /\bfrom\s*['"](?:graphql-shield|@apollo\/client)\b/
const TYPE = /^(?:export\s+)?(?:declare\s+)?(?:interface|type)\s/

const balance = (line: string, open: string, close: string) => line.split(open).length - line.split(close).length
const brackets = (line: string) => balance(line, '{', '}') + balance(line, '(', ')') + balance(line, '[', ']')

function entries(text: string, path: string): EntryDefinition[] {
  // Libraries have similar calls: `tantivy.Query.all_query()`
  if (/\.(?:py|go)$/.test(path)) return []
  const builder = BUILDER.exec(text)
  const single = builder ?? FIELD_FILE.exec(path)
  if (!single)
    return ROOT_OPENS.test(text) && !isWritten(text) && !NO_RESOLVERS.test(text)
      ? resolverMaps(codeOf(text, 'script').bare)
      : []
  const defLine = builder ? lineAt(text, builder.index) : 1
  return [{ api: 'graphql', root: single[1] ?? '', field: single[2] ?? '', line: 1, defLine, wholeFile: true }]
}

function resolverMaps(text: string): EntryDefinition[] {
  const found: EntryDefinition[] = []
  let open: { root: string; depth: number } | undefined
  let depth = 0
  let previous = ''
  let isType = false
  for (const [index, line] of text.split('\n').entries()) {
    if (depth === 0) isType = TYPE.test(line)
    const root = open || isType ? undefined : ROOT_OPENS.exec(line)?.[1]
    if (root) open = { root, depth }
    else if (open && depth === open.depth + 1 && !previous.trimEnd().endsWith('=>')) {
      const field = RESOLVER.exec(line)?.[1]
      if (field) found.push({ api: 'graphql', root: open.root, field, line: index + 1 })
    }
    depth += brackets(line)
    if (open && depth <= open.depth) open = undefined
    previous = line
  }
  return found
}

const TYPE_OPENS = new RegExp(`\\btype\\s+${ROOT}\\b[^{]{0,500}\\{`)

/** Returns the fields of the root types, by line. */
export function sdlFields(text: string): Map<number, { root: string; field: string }> {
  const fields = new Map<number, { root: string; field: string }>()
  let root: string | undefined
  let braces = 0
  let parentheses = 0
  const withoutDescriptions = text.replace(/"""[\s\S]*?"""/g, (description) => filled(description, ' '))
  for (const [index, line] of withoutDescriptions.split('\n').entries()) {
    const opened = TYPE_OPENS.exec(line)?.[1]
    if (opened) {
      root = opened
      braces = 1
      parentheses = 0
      continue
    }
    if (!root) continue
    const field = braces === 1 && parentheses === 0 ? /^\s*(\w+)\s*[(:]/.exec(line)?.[1] : undefined
    if (field) fields.set(index + 1, { root, field })
    braces += balance(line, '{', '}')
    parentheses += balance(line, '(', ')')
    if (braces <= 0) root = undefined
  }
  return fields
}

/** False for copies, and for the queries of a client. */
export const isSchemaFile = (path: string): boolean =>
  /\.(graphql|gql)$|(schema|typeDefs)\.(ts|js)$/.test(path) && !/(^|\/)(documents|__generated__|generated)\//.test(path)

export const typeCount = (text: string): number =>
  text.match(/^[ \t]*(type|input|enum|interface|union)\s+\w/gm)?.length ?? 0

function outputs(config: string): string[] {
  const start = /\bgenerates['"]?\s*:/.exec(config)
  if (!start) return []
  const keys = config.slice(start.index + start[0].length).matchAll(/^[ \t]*['"]?([\w@./-]+\.\w+)['"]?\s*:/gm)
  return [...keys].map((key) => key[1] ?? '').filter((path) => /\.(tsx?|jsx?|graphql|gql|json)$/.test(path))
}

// `const order = { type: new GraphQLNonNull(Order), resolve(_, args) { … } }`
const RESOLVES =
  /^(?=[\s\S]*\bnew\s+GraphQL(?:NonNull|List|ObjectType)\()[\s\S]*?\n[ \t]+(?:async\s+)?resolve\s*(?:\(|:\s*(?:async\b|\())/

export const graphql: Pack = {
  id: 'shared/graphql',
  name: 'GraphQL',
  libraries: {
    graphql: ['GraphQL', 'api'],
    '@apollo/server': ['Apollo Server', 'api'],
    'apollo-server': ['Apollo Server', 'api'],
    'graphql-yoga': ['GraphQL Yoga', 'api'],
    '@nestjs/graphql': ['NestJS GraphQL', 'api'],
  },
  markers: [[/\.(graphql|gql)$/, 'GraphQL SDL', 'api']],
  roles: [
    {
      layer: 'entry',
      registers: new RegExp(`${BUILDER.source}|^[ \\t]*${ROOT}\\s*:\\s*\\{(?:\\s|$)`, 'm'),
      imports: /^(?:@nestjs\/|type-)?graphql$/,
    },
    { layer: 'entry', registers: RESOLVES },
    // Types of a schema in code
    { layer: 'entry', registers: /\bnew\s+GraphQL(?:Input)?ObjectType\(/ },
    // The methods that gqlgen calls: `func (r *mutationResolver) PlaceOrder(ctx context.Context`
    {
      layer: 'entry',
      registers: /^func \(\w+ \*\w+Resolver\) \w+\(ctx context\.Context\b|^type Resolver struct\b/m,
    },
    // Graphene: `class PlaceOrder(BaseMutation)`, `def resolve_orders(root, info)`, `def mutate(root, info)`
    {
      layer: 'entry',
      registers: /^class\s+\w+\((?:[^)\n]*[\s.,])?\w*Mutation\b|^[ \t]*def\s+(?:mutate|resolve_\w+)\([^)]*\binfo\b/m,
    },
  ],
  entries,
  generated: {
    configs: /(^|\/)(codegen\.(ya?ml|ts|js|json)|\.graphqlrc(\.(ya?ml|ts|js|json))?)$/,
    outputs,
  },
  example: { api: [example] },
}
