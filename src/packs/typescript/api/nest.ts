import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { codeOf, partsBetween } from '../../shared/code.ts'
import { joinPath, pathIn } from '../../shared/http.ts'
import { methodCalls } from '../../shared/method-calls.ts'
import { nest as example } from '../examples/servers.ts'
import { matchingLines } from '../lines.ts'
import { prefixIn } from './routers.ts'

const CONTROLLER = /^\s*@Controller\(/
const ROUTE = /^\s*@(Get|Post|Put|Patch|Delete|All|Head|Options)\(/
const OPERATION = /^\s*@(Query|Mutation|Subscription)\(/
const OPERATION_NAME = /\bname:\s*['"`](\w+)['"`]/
const METHOD = /^\s*(?:(?:public|async)\s+)*([\w$]+)\s*\(/
const DECORATORS = 7

function entries(text: string): EntryDefinition[] {
  const resolves = text.includes('@Resolver(')
  if (!resolves && !text.includes('@Controller(')) return []
  return [...routes(text), ...(resolves ? operations(text) : [])].sort((a, b) => a.line - b.line)
}

function routes(text: string): EntryDefinition[] {
  const controllers = matchingLines(text, CONTROLLER).map(({ line }) => ({ line, ...controllerAt(text, line) }))
  return matchingLines(text, ROUTE).flatMap(({ match, line }) => {
    const { bases = [''], version } = controllers.findLast((each) => each.line < line) ?? {}
    const root = (match[1] ?? '').toUpperCase()
    const paths = pathsIn(text, argumentsAt(text, line)[0])
    return bases.flatMap((base) =>
      paths.map(
        (path): EntryDefinition => ({
          api: 'http',
          root,
          field: joinPath(base, path),
          line,
          ...(version && { version }),
        }),
      ),
    )
  })
}

function controllerAt(text: string, line: number): { bases: string[]; version?: string } {
  const [given = ''] = argumentsAt(text, line)
  if (!given.startsWith('{')) return { bases: pathsIn(text, given) }
  const [, path] = /\bpath:\s*(\[[^\]]*\]|[^,}]*)/.exec(given) ?? []
  const [, version] = /\bversion:\s*['"`]([\w.]+)['"`]/.exec(given) ?? []
  return { bases: pathsIn(text, path?.trim()), version }
}

/** What a decorator on a line is given. */
function argumentsAt(text: string, line: number): string[] {
  const code = codeOf(text, 'script')
  let start = 0
  for (let at = 1; at < line; at++) start = text.indexOf('\n', start) + 1
  const open = code.bare.indexOf('(', start)
  return partsBetween(code, open + 1, code.pair.get(open) ?? open + 1)
}

/** One path or a list of them, without which there is the empty one. */
function pathsIn(text: string, given = ''): string[] {
  const list = given.startsWith('[') ? given.slice(1, -1).split(',') : [given]
  return list.map((each) => pathIn(text, each.trim()) ?? '')
}

/** Only in resolvers: in a controller `@Query()` stands before a parameter. */
function operations(text: string): EntryDefinition[] {
  const lines = text.split('\n')
  return matchingLines(text, OPERATION).flatMap(({ match, line }): EntryDefinition[] => {
    const method = lines.slice(line, line + DECORATORS).flatMap((each) => METHOD.exec(each)?.[1] ?? [])[0]
    const field = OPERATION_NAME.exec(match.input)?.[1] ?? method
    return method && field ? [{ api: 'graphql', root: match[1] ?? '', field, line }] : []
  })
}

const VERSIONS_ELSEWHERE = /VersioningType\.(?!URI)/
const QUOTED = /['"`]([^'"`\n]*)['"`]/g

/** The paths of a whole program begin with its prefix, then with the version that a controller names. */
function mounts(text: string): MountPrefix[] {
  const calls = methodCalls(text)
  const argumentsOf = (method: string) => calls.find((call) => call.method === method)?.args
  const [prefix, options = ''] = argumentsOf('setGlobalPrefix') ?? []
  const [versioning = ''] = argumentsOf('enableVersioning') ?? ['VersioningType.None']
  if (!prefix && VERSIONS_ELSEWHERE.test(versioning)) return []
  const except = Array.from(/\bexclude:\s*\[([^\]]*)/.exec(options)?.[1]?.matchAll(QUOTED) ?? [], ([, path = '']) =>
    joinPath(path),
  )
  const version = /\bprefix:\s*['"`]([^'"`]*)/.exec(versioning)?.[1] ?? 'v'
  const everywhere = { except, ...(!VERSIONS_ELSEWHERE.test(versioning) && { version }) }
  return [{ prefix: '', ...prefixIn(text, prefix), everywhere }]
}

export const nest: Pack = {
  id: 'typescript/api/nest',
  name: 'NestJS',
  libraries: { '@nestjs/core': ['NestJS', 'framework'] },
  // Services and modules import the framework too, so an import tells nothing.
  roles: [{ layer: 'entry', registers: /@(?:Controller|Resolver|WebSocketGateway)\(/ }],
  entries,
  mounts: { ere: '(setGlobalPrefix|enableVersioning)\\(', find: mounts },
  example: { api: [example] },
}
