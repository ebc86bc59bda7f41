import { once } from '../../../../common/once.ts'
import { type EntryDefinition, lineAt, quoted } from '../../contract.ts'
import { bracesAround } from '../../shared/brackets-around.ts'
import { type Code, codeOf, partsBetween } from '../../shared/code.ts'
import { GIVEN_PATH } from '../../shared/given-paths.ts'
import { joinPath } from '../../shared/http.ts'
import { ofLastText } from '../../shared/last-text.ts'
import { functionsIn, type MethodCall, methodCalls, routerNames } from '../../shared/method-calls.ts'
import { pathIn } from '../../shared/path-values.ts'
import { unrolledCalls } from './loops.ts'
import { partsOf } from './routers.ts'

export const METHODS = ['get', 'post', 'put', 'patch', 'delete', 'all', 'head', 'options'] as const

// `router.getAsync(…)` passes the errors of an async handler on.
const METHOD = new RegExp(`^(${METHODS.join('|')}|del)(?:Async)?$`)
const ROUTE_CALL = new RegExp(`\\.\\s*(?:(?:${METHODS.join('|')}|del)(?:Async)?|use)\\b`)

// `/.*/`, `/^\/files\/(.+)$/`
const ANY_BELOW = /^\/(?:\^((?:\\\/[\w-]+)*))?(?:\\\/)?\(?\.[*+]\)?\$?\/i?$/

// `app.use('/health', (req, res) => …)` handles all requests, because it can't pass them on. The handler may be wrapped:
// `caught((req, res) => …)`, `only('GET', (req, res) => …)`
const TAKES_ONLY_REQUEST = String.raw`(?:async\b\s*)?(?:function\b[\s\w$]*)?\(\s*_*req(?:uest)?\b[^,()]*,\s*_*res(?:ponse)?\b[^,()]*\)`
const HANDLES_ALL = new RegExp(
  String.raw`^(?:[\w$.]+\(\s*(?:['"](GET|POST|PUT|PATCH|DELETE)['"]\s*,\s*)?)?${TAKES_ONLY_REQUEST}`,
)
// `app.all('/api/*', (req, res, next) => { …; next() })` is middleware.
const PASSES_ON = /\bnext\(\);?\s*\}$/

const NAME = /^[\w$]+$/

/** Whether a call like `app.use('/health', health)` names a function, which may also be a router. */
const mayAnswer = ({ method, args }: MethodCall): boolean => method === 'use' && NAME.test(args.at(-1) ?? '')

/** Whether a function is such a handler: `function show(req, res) {`, `const show = caught(async (req, res) => {`. */
export function answers(text: string, name: string): boolean {
  const declared = `\\b(?:function|const|let|var)\\s+${quoted(name)}${name === 'default' ? '|\\bexport\\s+default' : ''}`
  const isHandler = new RegExp(`(?:${declared})\\b[^;{}()\\n]*(?:\\(\\s*)?${TAKES_ONLY_REQUEST}`)
  return isHandler.test(codeOf(text, 'script').bare)
}

/** Returns the HTTP method of a call that handles requests. */
function rootOf(call: MethodCall): string | undefined {
  const { method, args } = call
  const last = args.at(-1) ?? ''
  if (method === 'use') {
    const [isHandler, only = 'ALL'] = HANDLES_ALL.exec(last) ?? []
    return (isHandler || mayAnswer(call)) && args.length > 1 && !/[*/]['"`]$/.test(args[0] ?? '') ? only : undefined
  }
  const [, root] = METHOD.exec(method) ?? []
  if (root === 'all' && PASSES_ON.test(last)) return undefined
  return root === 'del' ? 'DELETE' : root?.toUpperCase()
}

/**
 * Whether a call must pass requests on, because the same router handles paths below its own further down. The other
 * branch of a condition doesn't count.
 */
function leavesToOthers(text: string, call: MethodCall, paths: readonly string[]): boolean {
  const [, above] = /^(.*?)\/?\*$/.exec(paths[0] ?? '') ?? []
  if (above === undefined) return false
  const [, end = text.length] = bracesAround(codeOf(text, 'script'))(call.start) ?? []
  return methodCalls(text).some(
    ({ method, args, owner, start }) =>
      start > call.start &&
      start < end &&
      owner === call.owner &&
      ROUTE_CALL.test(`.${method}`) &&
      args.length > 1 &&
      `${pathIn(text, args[0]) ?? ''}/`.startsWith(`${above}/`),
  )
}

/** Returns two paths for `['/orders', '/orders/:id']`. */
export function pathsIn(text: string, code = ''): string[] {
  const listed = code.startsWith('[') ? partsOf(code) : [code]
  return listed.flatMap((each) => {
    const [isPattern, start = ''] = ANY_BELOW.exec(each.trim()) ?? []
    return isPattern ? `${start.replaceAll('\\', '')}/*` : (pathIn(text, each.trim()) ?? [])
  })
}

const FUNCTION = /^(?:async\b\s*)?(?:function\b|\(|\w+\s*=>)/

/** Returns the prefix as it is written: `{ prefix: '/api' }`, `{ prefix }`. */
export function prefixOption(options: string): string | undefined {
  const [found, written = 'prefix'] = PREFIX.exec(options) ?? []
  return found && written.trim()
}

const PREFIX = /(?<![\w$.])prefix(?:\s*:\s*((?:\$\{[^}]*\}|[^\n,}])+)|(?=\s*[,}]))/

/** Returns the call of `router.group(() => …)` that a later call in the chain sets the path of. */
const groupBefore = ({ before }: MethodCall): MethodCall | undefined =>
  before.findLast(({ method, args }) => method === 'group' && FUNCTION.test(args[0] ?? ''))

/** Returns the combined prefix of the plugins around a position: `app.register((api) => …, { prefix: '/v1' })`. */
export const pluginsAround = ofLastText((text): ((index: number) => string) => {
  const around = methodCalls(text).flatMap((call) => {
    const { method, args } = call
    const [plugin = '', options = ''] = args
    // `router.group(() => …).prefix('/v1')`
    const group = method === 'prefix' ? groupBefore(call) : undefined
    // `app.group('/v1', (api) => …)`
    const isGiven = group || method === 'group'
    const given = isGiven ? plugin : method === 'register' && FUNCTION.test(plugin) && prefixOption(options)
    const prefix = given && pathIn(text, given)
    const { start, end } = group ?? call
    return prefix ? [{ prefix, start, end }] : []
  })
  around.sort((a, b) => a.start - b.start)
  return (index) =>
    joinPath(...around.flatMap(({ prefix, start, end }) => (start <= index && index < end ? prefix : [])))
})

const OWN_PATH = /^(?:basePath|prefix)$/

const WITH_OPTIONS =
  /\bnew(?<=(?:(?<![\w$])([\w$]+)\s*(?::[^=;\n]{0,200})?=\s*)?new)\s+(\w*(?:Router|Elysia))\s*(?:<[^()]*>)?\((?=\s*\{)/g

/** By router: `new Hono().basePath('/api')`, `router.prefix('/api')`, `new Router({ prefix: '/api' })`. */
export const ownPaths = ofLastText((text): ReadonlyMap<string, string> => {
  const { on } = routerNames(text)
  const calls = methodCalls(text).filter(
    (call) => OWN_PATH.test(call.method) && call.args.length === 1 && !groupBefore(call),
  )
  const called = calls.map(({ args, owner, start }) => [on(owner, start), pathIn(text, args[0]) ?? ''] as const)
  const code = codeOf(text, 'script')
  const made = Array.from(code.bare.matchAll(WITH_OPTIONS), ({ 0: all, 2: maker = '', 1: name = maker, index }) => {
    const start = index + all.length
    const options = partsOf(partsBetween(code, start, code.pair.get(start - 1) ?? start)[0] ?? '')
    const given = options.find((each) => /^prefix\b/.test(each))
    const prefix = given && pathIn(text, given.replace(/^prefix\s*:\s*/, ''))
    return prefix === undefined ? [] : [[on(name, start), prefix] as const]
  })
  return new Map([...made.flat(), ...called])
})

/** `on` is the router or function that a route belongs to, `under` the path that the file puts before it. */
export const placesIn = ofLastText((text): ((router: string, index: number) => { on: string; under: string }) => {
  const names = routerNames(text)
  const around = pluginsAround(text)
  const own = ownPaths(text)
  return (router, index) => {
    const on = names.on(router, index)
    return { on, under: joinPath(own.get(on) ?? '', around(index)) }
  }
})

// Clients send requests with similar calls: `await server.post('/orders', { total })`, `api.get('/orders')`.
const QUERY = /\?\w+=/
const AWAITED = /\bawait\s+[\w$.]+\s*(?:<[^()]*>)?\($/
// `router.get('order', '/orders/:id', show)`
const isNamed = ([name = '', path = '', handler]: readonly string[]): boolean =>
  !!handler && /^['"][^'"/]+['"]$/.test(name) && /^['"`]\//.test(path)
// `server.get({ name: 'list', path: '/orders' }, list)`
const DESCRIBED = /^\{[^{}]*?\bpath:\s*([^\n,}]+)/

const pathArgument = (args: readonly string[]): string | undefined =>
  DESCRIBED.exec(args[0] ?? '')?.[1]?.trim() ?? args[Number(isNamed(args))]

// Some frameworks name the handler in a string: `router.get('/orders', 'OrdersController.list')`.
const isData = (arg: string): boolean =>
  /^(?:['"`\d]|\{)/.test(arg) && !/^['"][\w/]+[.@]\w+['"]$/.test(arg) && !/^\{[\s\S]*\bhandler\b/.test(arg)

/** Whether a call sends a request instead of declaring a route. Its arguments begin at `start`. */
export const isRequest = ({ bare }: Code, start: number, last = ''): boolean =>
  isData(last) || (!FUNCTION.test(last) && AWAITED.test(bare.slice(Math.max(0, start - 200), start)))

type GivenPath = Pick<EntryDefinition, 'line' | 'handler'> & { path: string }

/**
 * Finds the paths for a function that registers a route: `add('/orders', list)` after
 * `function add(path, handler) { router.get(path, handler) }`. `name` is its parameter, used at `index`.
 */
function pathsGiven(text: string, name: string, index: number): GivenPath[] {
  const { name: fn = '', parameters = '' } = functionsIn(text)(index) ?? {}
  const place = parameters.split(',').findIndex((each) => each.trim().replace(/\W.*$/s, '') === name)
  if (place === -1 || !fn) return []
  const code = codeOf(text, 'script')
  const called = new RegExp(`(?<!\\bfunction\\s+|[\\w$.])${quoted(fn)}\\(`, 'g')
  return Array.from(code.bare.matchAll(called), ({ 0: { length }, index }) => {
    const start = index + length
    const args = partsBetween(code, start, code.pair.get(start - 1) ?? start)
    const [path, handler = ''] = [pathIn(text, args[place]), args.at(-1)]
    if (!path?.startsWith('/')) return []
    return { path, line: lineAt(text, index), ...(NAME.test(handler) && { handler }) }
  }).flat()
}

/** Marks the start of a path that the surrounding function gets: `(app, prefix) => app.get(prefix + '/orders', list)`. */
function withGivenStart(text: string, path: string): string {
  const [start = '', name = ''] = /^\|([\w$]+)\|/.exec(path) ?? []
  const isParameter = name && new RegExp(`\\([^()]*,\\s*${quoted(name)}\\b[^()]*\\)\\s*(?:=>|\\{)`).test(text)
  return isParameter ? GIVEN_PATH + path.slice(start.length) : path
}

/**
 * Finds calls like `router.get('/orders', …)`. `receiver` matches the names of routers, and is only called if needed.
 * If the last argument matches `handler`, the name doesn't matter.
 */
export function declaredRoutes(text: string, receiver: () => RegExp, handler?: RegExp): EntryDefinition[] {
  if (!ROUTE_CALL.test(text)) return []
  const { source, flags } = receiver()
  const receives = new RegExp(`^(?:${source})$`, flags.replace(/[gy]/g, ''))
  const placeOf = placesIn(text)
  const code = once(() => codeOf(text, 'script'))
  // Its handlers may be values, and options may follow them: `app.get('/health', 'up', { detail })`.
  const isElysia = /\bElysia\b/.test(text)
  const followed = once(() => new Set(methodCalls(text).flatMap((call) => call.before)))
  return unrolledCalls(text).flatMap((call): EntryDefinition[] => {
    const { method, args, owner, before } = call
    const root = rootOf(call)
    if (!root || !(receives.test(owner) || handler?.test(args.at(-1) ?? ''))) return []
    // `app.get(OrderService, { strict: false })` returns an object.
    const own = /^[A-Z][a-z]\w*$/.test(args[0] ?? '') ? [] : pathsIn(text, pathArgument(args))
    // In `app.route('/orders').get(isUser, list)`, the first argument is a handler.
    const chain = before.findLast((each) => each.method === 'route' && each.args.length === 1)
    const isPath = !chain && own.length > 0 && args.length > 1 && !own.some((path) => QUERY.test(path))
    if (isPath && isRequest(code(), call.start, isElysia ? '' : args.at(-1))) return []
    // `app.all('/api/*', isUser)`, then `app.use('/api/orders', orders)`
    if (isPath && method === 'all' && leavesToOthers(text, call, own)) return []
    // `app.route('/orders').all(isUser).get(list)` is a single route.
    if (!isPath && method === 'all' && followed().has(call)) return []
    const line = (isPath ? call : (chain ?? call)).line
    // Each method in a chain on several lines has its own handler.
    const place = line === call.line ? { line } : { line: call.line, defLine: line, end: lineAt(text, call.end) + 1 }
    const { on, under } = placeOf(owner, call.start)
    const handled = mayAnswer(call) ? ({ handler: args.at(-1), mayPassOn: true } as const) : {}
    const paths = isPath ? own : pathsIn(text, chain?.args[0])
    const [name = ''] = chain?.args ?? (args.length > 1 ? args : [])
    const given = paths.length === 0 && NAME.test(name) ? pathsGiven(text, name, call.start) : []
    return [...paths.map((path) => ({ path, ...place })), ...given].map(({ path, ...where }) => {
      const field = joinPath(under, withGivenStart(text, path))
      // NestJS puts the program's prefix only before the paths of controllers.
      return { api: 'http', root, field, ...handled, ...where, on, isOutsidePrefix: true }
    })
  })
}
