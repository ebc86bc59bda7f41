import { keeping } from '../../../../common/once.ts'
import { type EntryDefinition, lineAt } from '../../contract.ts'
import { type Code, codeOf, partsBetween } from '../../shared/code.ts'
import { joinPath } from '../../shared/http.ts'
import { methodCalls } from '../../shared/method-calls.ts'
import { pathIn } from '../../shared/path-values.ts'
import { PROCEDURES } from './orpc.ts'
import { isRequest, METHODS, placesIn } from './router-calls.ts'

const ANY_METHOD = METHODS.join('|')
const IS_METHOD = new RegExp(`^(?:${ANY_METHOD})$`, 'i')
const NAMED = /^[\w$]+(?:\.[\w$]+)*$/

// `app[route.method](route.path, route.handler)`, `(app as any)[method](path, handler)`
const BY_NAME =
  /(?<!\w)(\w*(?:app|router|routes|server|fastify))(?:\s+as\s+\w+\s*\))?\s*\[[^[\]\n]*(?:method|verb)[^[\]\n]*\]\s*\(/i

interface Route {
  root: string
  path: string
  /** Position of the call or object. */
  index: number
  handler?: string
  /** The router and the position at which it gets the route. */
  on?: { router: string; index: number }
}

const definitionsIn = (text: string) => {
  const placeOf = placesIn(text)
  return ({ root, path, index, handler = '', on: given }: Route): EntryDefinition => {
    const { on, under = '' } = given ? placeOf(given.router, given.index) : {}
    return {
      api: 'http',
      root: root.toUpperCase(),
      field: joinPath(under, path.replace(/(?<!\$)\{(\w+)[^{}]*\}/g, ':$1')),
      line: lineAt(text, index),
      ...(on && { on }),
      ...(NAMED.test(handler) && { handler }),
    }
  }
}

/** Returns the router on which a text registers routes whose methods are data. */
function routerByName({ bare }: Code): Route['on'] {
  const found = BY_NAME.exec(bare)
  return found ? { router: found[1] ?? '', index: found.index } : undefined
}

// `method: 'GET'`, `method: ['GET', 'HEAD']`
const METHOD_KEY = new RegExp(`(?<![\\w$.])(?:method|verb)\\s*:\\s*\\[?\\s*['"\`](${ANY_METHOD})['"\`]`, 'gi')
// Most texts can be excluded by a faster pattern.
const MAY_HAVE_OBJECTS = /(?:[mM]ethod|[vV]erb)\s*:\s*[['"`]/
const PATH_KEY = /^(?:path|url|route)\s*:\s*(.+)$/s
const HANDLER_KEY = /^handler\s*:\s*(.+)$/s

/**
 * Finds routes that are objects: `{ method: 'GET', path: '/orders', handler }`. A request looks the same, but has no
 * handler, unless the text registers all its routes in a loop.
 */
export function routeObjects(text: string): EntryDefinition[] {
  if (!MAY_HAVE_OBJECTS.test(text)) return []
  const code = codeOf(text, 'script')
  const { bare, pair } = code
  const byName = routerByName(code)
  const define = definitionsIn(text)
  const calls = methodCalls(text)
  const byStart = new Map(calls.flatMap((call) => (call.method === 'route' ? [[call.start, call]] : [])))
  // `procedure.route({ method: 'GET', path: '/orders' }).input(schema).handler(list)`
  const handledBy = new Map(
    calls.flatMap(({ method, before, args }) => (method === 'handler' ? before.map((call) => [call, args[0]]) : [])),
  )
  return Array.from(text.matchAll(METHOD_KEY), ({ 1: root = '', index }): EntryDefinition[] => {
    if (bare[index] !== text[index]) return []
    const open = objectAround(code, index)
    if (open === -1) return []
    const end = pair.get(open) ?? open
    const call = byStart.get(
      bare.slice(Math.max(0, open - MOST_SPACE), open).trimEnd().length + Math.max(0, open - MOST_SPACE),
    )
    const parts = partsBetween(code, open + 1, end)
    const value = (key: RegExp) => parts.flatMap((part) => key.exec(part)?.[1] ?? [])[0]
    const path = pathIn(text, value(PATH_KEY))
    if (path === undefined || !(call || byName || /\bhandler\b/.test(bare.slice(open, end)))) return []
    const on = call ? { router: call.owner, index: call.start } : byName
    const handler = value(HANDLER_KEY) ?? (call && handledBy.get(call))
    const found = define({ root, path, index: open, ...(handler && { handler }), ...(on && { on }) })
    return [call ? { ...found, line: call.line, ...(handledBy.has(call) && { on: PROCEDURES }) } : found]
  }).flat()
}

const MOST_SPACE = 100
const LONGEST_OBJECT = 2000

/** Returns the position of the brace that opens the innermost object around a position; -1 if it is far away. */
function objectAround({ bare, pair }: Code, index: number): number {
  const first = Math.max(0, index - LONGEST_OBJECT)
  const before = bare.slice(first, index)
  let open = before.length
  do open = before.lastIndexOf('{', open - 1)
  while (open > 0 && (pair.get(first + open) ?? Number.POSITIVE_INFINITY) < index)
  return open === -1 ? -1 : first + open
}

const MAY_REGISTER = /['"`]\/(?<=['"`A-Z]\s*,\s*['"`]\/)/
const REGISTERED =
  /(?<![\w$.])(?:[\w$]+\.)?([\w$]+)\(\s*(?:([\w$]+)\s*,\s*)?(?:['"`](\w+)['"`]|([A-Z]+))\s*,\s*(?=['"`]\/)/g

/**
 * Finds routes that a function of the program registers: `route('get', '/orders', list)`, which is defined in the same
 * text, `addRoute(router, 'get', '/orders', list)`, or one that is called with a function that matches `handler`.
 */
export function routesByFunction(text: string, receiver: () => RegExp, handler: RegExp): EntryDefinition[] {
  if (!MAY_REGISTER.test(text)) return []
  const code = codeOf(text, 'script')
  const { bare, pair } = code
  const byName = routerByName(code)
  const isRouter = new RegExp(`^(?:${receiver().source})$`)
  const define = definitionsIn(text)
  const methodIn = keeping((name) => new RegExp(`\\b${name}\\s*=\\s*['"\`](\\w+)`).exec(text)?.[1] ?? name)
  const isOwn = keeping((name) => new RegExp(`\\bfunction\\s+${name}\\b|\\b${name}\\s*=`).test(bare))
  return Array.from(text.matchAll(REGISTERED), (match): EntryDefinition[] => {
    const { 0: call, 1: name = '', 2: first = '', 3: written, 4: constant = '', index } = match
    if (bare[index] !== text[index]) return []
    const root = written ?? methodIn(constant)
    const open = index + call.indexOf('(')
    const args = partsBetween(code, open + 1, pair.get(open) ?? open)
    const path = pathIn(text, args[first ? 2 : 1])
    const last = args.at(-1) ?? ''
    if (!IS_METHOD.test(root) || !path || isRequest(code, open + 1, last)) return []
    if (!isRouter.test(first) && !handler.test(last) && !(byName && isOwn(name))) return []
    const on = first ? { router: first, index } : byName
    return [define({ root, path, index, handler: last, ...(on && { on }) })]
  }).flat()
}
