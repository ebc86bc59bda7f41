import { type EntryDefinition, lineAt, quoted } from '../../contract.ts'
import { codeOf } from '../../shared/code.ts'
import { pathFromSegments } from '../../shared/http.ts'
import { matchingLines } from '../lines.ts'

/** An exported function. If another file may define it, `handler` is its name here. */
type Exported = Pick<EntryDefinition, 'line' | 'handler'> & { name: string }

const DIRECT = /^\s*export\s+(?:(?:async\s+)?function|const|let|var)\s+([\w$]+)/

// `export const { GET, POST } = handlers`, `export { handler as GET, handler as POST }`
const LISTED = /^[ \t]*export\s*(const\s*)?\{([^{}]*)\}(\s*from\b)?/gm
const LISTED_NAME = /^([\w$]+)\s*(?:(?:\bas\s+|:\s*)([\w$]+))?$/

/** Finds the exported functions with these names, in the order of the file. */
export function exported(text: string, names: ReadonlySet<string>): Exported[] {
  const { bare } = codeOf(text, 'script')
  const direct = matchingLines(bare, DIRECT).map(({ match, line }) => ({ name: match[1] ?? '', line }))
  const listed = Array.from(bare.matchAll(LISTED), ({ 1: isNew, 2: list = '', 3: from, index }) =>
    list.split(',').flatMap((piece): Exported[] => {
      const [, own = '', name = own] = LISTED_NAME.exec(piece.trim()) ?? []
      if (!names.has(name)) return []
      const line = isNew || from ? undefined : declarationOf(bare, own)
      return [line === undefined ? { name, line: lineAt(text, index), handler: name } : { name, line }]
    }),
  )
  return [...direct.filter(({ name }) => names.has(name)), ...listed.flat()]
}

/** Returns the line of `const { action, loader } = createRoute(…)` for "loader". */
function declarationOf(text: string, name: string): number | undefined {
  const word = `(?<![\\w$])${quoted(name)}(?![\\w$])`
  const declared = new RegExp(
    `^(?:(?:async\\s+)?function|const|let|var)\\s+(?:\\{[^{}]*?${word}[^{}]*\\}|${word})`,
    'm',
  ).exec(text)
  return declared ? lineAt(text, declared.index) : undefined
}

export const METHODS: ReadonlySet<string> = new Set(['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS'])

/** Finds exported functions with the name of an HTTP method. For frameworks with file-based routes. */
export const handlers = (text: string, field: string): EntryDefinition[] =>
  exported(text, METHODS).map(({ name, ...place }) => ({ api: 'http', root: name, field, ...place }))

/** Finds such functions in all files that match. The pattern's group is the path of the route. */
export const handlersInFiles =
  (file: RegExp) =>
  (text: string, path: string): EntryDefinition[] => {
    const [, route] = file.exec(path) ?? []
    return route ? handlers(text, pathFromSegments(route.split('/'))) : []
  }
