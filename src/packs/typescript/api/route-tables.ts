import { type EntryDefinition, lineAt } from '../../contract.ts'
import { type Code, codeOf, partsBetween } from '../../shared/code.ts'
import { joinPath, METHODS, pathIn, placesIn } from '../../shared/http.ts'

const ANY_METHOD = METHODS.join('|')
// `app[route.method](route.path, route.handler)`
const BY_NAME = /([\w$]+)(?:\s+as\s+\w+\s*\))?\s*\[[^[\]\n]*(?:method|verb)[^[\]\n]*\]\s*\(/gi

/** Returns the router on which a text registers routes whose methods are data. */
const routerByName = (code: Code, receiver: () => RegExp): { router: string; index: number } | undefined => {
  const [found] = Array.from(code.bare.matchAll(BY_NAME), ({ 1: router = '', index }) => ({ router, index }))
  return found && new RegExp(`^(?:${receiver().source})$`).test(found.router) ? found : undefined
}

// `method: 'GET'`, `method: ['GET', 'HEAD']`
const METHOD_KEY = new RegExp(`(?<![\\w$.])(?:method|verb)\\s*:\\s*\\[?\\s*['"\`](${ANY_METHOD})['"\`]`, 'gi')
const PATH_KEY = /^(?:path|url|route)\s*:\s*(.+)$/s
const HANDLER_KEY = /^handler\s*:\s*(.+)$/s
const NAMED = /^[\w$]+(?:\.[\w$]+)*$/

// The Fastify pack reads these, with any receiver: `server.route({ … })`
const IS_ROUTE_CALL = /\.route\s*\(\s*$/

// `route('get', '/orders', list)`, `addRoute(router, GET, '/orders', list)`
const HELPER =
  /(?<![\w$.])(?:[\w$]+\.)?([\w$]+)\(\s*(?:([\w$]+)\s*,\s*)?(?:['"`](\w+)['"`]|([A-Z]+))\s*,\s*(?=['"`]\/)/g
const IS_METHOD = new RegExp(`^(?:${ANY_METHOD})$`, 'i')

/**
 * Finds routes that are data, `{ method: 'GET', path: '/orders', handler }`, and those that a function of the program
 * registers: `route('get', '/orders', list)`. Requests look the same, but nothing handles them there.
 */
export function tabledRoutes(text: string, receiver: () => RegExp, handler: RegExp): EntryDefinition[] {
  if (text.search(METHOD_KEY) === -1 && text.search(HELPER) === -1) return []
  const code = codeOf(text, 'script')
  const placeOf = placesIn(text)
  const byName = routerByName(code, receiver)
  const route = (
    root: string,
    path: string,
    index: number,
    handledBy = '',
    router = byName?.router,
  ): EntryDefinition => {
    const { on, under = '' } = router ? placeOf(router, byName?.index ?? index) : {}
    const [named] = NAMED.exec(handledBy) ?? []
    return {
      api: 'http',
      root: root.toUpperCase(),
      field: joinPath(under, path),
      line: lineAt(text, index),
      ...(on && { on }),
      ...(named && { handler: named }),
    }
  }
  const isCode = ({ index }: RegExpExecArray) => code.bare[index] === text[index]

  const rows = [...text.matchAll(METHOD_KEY)].filter(isCode).flatMap(({ 1: root = '', index }): EntryDefinition[] => {
    const open = objectAround(code, index)
    const end = code.pair.get(open) ?? open
    if (IS_ROUTE_CALL.test(code.bare.slice(Math.max(0, open - 20), open))) return []
    const parts = partsBetween(code, open + 1, end)
    const given = (key: RegExp) => parts.flatMap((part) => key.exec(part)?.[1] ?? [])[0]
    const path = pathIn(text, given(PATH_KEY))
    const isHandled = byName || /\bhandler\b/.test(code.bare.slice(open, end))
    return path?.startsWith('/') && isHandled ? [route(root, path, open, given(HANDLER_KEY))] : []
  })
  const calls = [...text.matchAll(HELPER)].filter(isCode).flatMap((match): EntryDefinition[] => {
    const { 0: call, 1: name = '', 2: router, 3: written, 4: constant = '', index } = match
    const root = written ?? new RegExp(`\\b${constant}\\s*=\\s*['"\`](\\w+)`).exec(text)?.[1] ?? constant
    if (!IS_METHOD.test(root)) return []
    const open = index + call.indexOf('(')
    const args = partsBetween(code, open + 1, code.pair.get(open) ?? open)
    const path = pathIn(text, args[router ? 2 : 1])
    const isHelper = byName && new RegExp(`\\bfunction\\s+${name}\\b|\\b${name}\\s*=`).test(code.bare)
    return path && (isHelper || handler.test(args.at(-1) ?? '')) ? [route(root, path, index, args.at(-1), router)] : []
  })
  return [...rows, ...calls]
}

/** Returns the position of the brace that opens the innermost object around a position. */
function objectAround({ bare, pair }: Code, index: number): number {
  let open = index
  do open = bare.lastIndexOf('{', open - 1)
  while (open > 0 && (pair.get(open) ?? 0) < index)
  return open
}
