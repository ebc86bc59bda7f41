import { type MountPrefix, type Pack, quoted } from '../../contract.ts'
import { codeOf, partsBetween } from '../../shared/code.ts'
import { givingPath } from '../../shared/given-paths.ts'
import { joinPath } from '../../shared/http.ts'
import { ofLastText } from '../../shared/last-text.ts'
import { functionsIn, type RouterNames, routerNames } from '../../shared/method-calls.ts'
import { isFromElsewhere } from '../../shared/path-values.ts'
import { express as example } from '../examples/servers.ts'
import { describedRoutes, routesOfMethods } from './hono.ts'
import { type LoopedCall, listedRouters, unrolledCalls } from './loops.ts'
import { routesByFunction } from './route-tables.ts'
import { answers, declaredRoutes, ownPaths, pluginsAround } from './router-calls.ts'
import { disabledMounts, partsOf, prefixIn, requiredIn } from './routers.ts'

// `(req, res) =>`, `list(req: Request, res: Response) {`
const TAKES_REQUEST =
  /\(\s*(?:[\w$]+,\s*)?_?req(?:uest)?\b(?:\s*:[^,()]+)?,\s*_?res(?:ponse)?\b(?:\s*:[^,()]+)?(?:,[^()]*)?\)\s*(?::[^={]{1,100})?(?:=>|\{)/
// `res.json(orders)`, `send(res, orders)`, `next()`. Helpers only pass both on: `getSession(req, res)`.
const ANSWERS = /\bres(?:ponse)?\s*[?!]?\.\s*\w+\s*(?:\(|=(?!=))|\(\s*res(?:ponse)?\s*[,)]|\bnext\(/
const HANDLES = new RegExp(
  String.raw`${TAKES_REQUEST.source}(?=[\s\S]{0,3000}?(?:${ANSWERS.source}))|\bctx\.(?:body|status)\s*=[^=]`,
)
const RECEIVER = /app|router|Route|routes|server|express|\w*(?:Router|App|Routes|Hono)|Elysia/
// `(req, res) => …`, `caught((req, res) => …)`. Mocks of requests have a third parameter: `rest.get('/orders', (req, res, ctx) => …)`.
const REQUEST_HANDLER =
  /^(?:[\w$.]+\(\s*)?(?:async\b\s*)?(?:function\b[\s\w$]*)?\(\s*_*req(?:uest)?\b[^,()]*,\s*_*re(?:s|sponse|ply)\b(?!\s*,\s*_*ctx\b)/
const MAKER = '(?:express(?:\\.Router)?|(?:\\w+\\.)?Router|\\w*Hono|Koa|Elysia)'
// `router.get('/orders', …)`, `const orders = Router()`, then `orders.get('/', …)`, `new Elysia().get('/orders', …)`
const ROUTE = new RegExp(
  `(?:\\b(?:app|router|routes)|Router|=(?<=\\b(\\w+)\\s*=)\\s*(?:[\\w.]+\\s*=\\s*)?${MAKER}\\([\\s\\S]{0,3000}?\\b\\1|\\bnew\\s+(?:Elysia|\\w*Hono)\\([\\s\\S]{0,3000}?\\)\\s*)\\.(?:(?:get|post|put|patch|delete|all)(?:Async)?|route)\\(\\s*\\[?\\s*['"\`]`,
)
// `const orders = Router()`, `const orders = module.exports = Router()`, `(api: Router) =>`: any name counts if the file
// shows that it is a router.
const MADE = new RegExp(
  `\\b(\\w+)\\s*(?:(?::[^=\\n]{1,80})?=\\s*(?:[\\w.]+\\s*=\\s*)?(?:new\\s+)?${MAKER}\\s*(?:<[^()]*>)?\\(|:\\s*(?:\\w+\\.)?(?:I?Router|Application|Express|Hono|Elysia)\\b)`,
  'g',
)
// Most texts can be excluded by a faster pattern.
const MAY_MAKE = /Router|[eE]xpress|Hono|Koa|Elysia|Application/

// `class Orders extends Controller { constructor() { this.get('/orders', this.list) } }`
const IS_ROUTER = /\bclass\s+\w+\s+extends\s+\w*(?:Controller|Router|Routes)\b/

const receivers = ofLastText((text): RegExp => {
  const made = MAY_MAKE.test(text) ? Array.from(text.matchAll(MADE), ([, name]) => name) : []
  return new RegExp([RECEIVER.source, ...made, ...(IS_ROUTER.test(text) ? ['this'] : [])].join('|'))
})

// `app.listen(3000)`, `serve({ fetch: app.fetch, port })`. Mocks of a server have no port: `server.listen()`.
const STARTS =
  /(?<![\w$])(?:app|server|fastify|\w+(?:App|Server))\.listen\((?!\s*(?:\)|\{\s*onUnhandled))|(?<![\w$.])(?:(?:Bun|Deno)\.)?serve\(\s*(?:app\b|\{[^{}]{0,300}?\bfetch\b)/

const NAME = /^[\w$]+$/
const ROUTER = /^([\w$]+)(?:\.routes\(\))?$/
// `routes.orders`, `orders(db)`, `routes.orders(db)`, `new Orders(db).router`
const OTHER_ROUTER = /^(?:new\s+)?([\w$]+)(?:\.([\w$]+))?(?:\(.*\)(?:\s*\.\w+)?)?$/s
// `app.use('/orders', (req, res, next) => orders(req, res, next))`
const PASSED_ON =
  /^\(\s*(_*req(?:uest)?)\b[^()]*\)\s*=>\s*(?:\{\s*)?(?:return\s+)?([\w$]+)\(\s*\1\s*,[^()]*\)\s*;?\s*\}?$/
// `app.use('/orders', orders.routes(), orders.allowedMethods())`
const NO_ROUTES = /\.allowedMethods\(/
const HANDED_OVER =
  /(?<![\w$.])(?=[\w$])(?<!\bfunction\s+)([\w$]+)(?:\.(?!(?:use|route|all|get|post|put|patch|delete)\()([\w$]+))?\(\s*([\w$]+(?:\s*,\s*[\w$]+)*|\.{3}args)\s*[,)]/g
// `app.all('/orders*', require('./orders')(db))`, `app.all('/orders/*', ordersRouter)`
const FORWARDED = /^(?:require\(|\w*Router$)/
const HELD = /^((?:this\.)?[\w$]+)(?:\.[\w$]+)?(?:\(\))?$/
// Not functions of other files: a required module is found by its own name, and a new router belongs to this file.
const NO_MAKER = new RegExp(`^(?:require|(?:new\\s+)?${MAKER})$`)

/**
 * Returns `ordersRouter()` for `orders` if the text contains `const orders = ordersRouter(db)` or
 * `for (const orders of ordersRouters(db))`.
 */
function madeBy(text: string, router: string): string | undefined {
  const [, name = ''] = HELD.exec(router) ?? []
  const made = `(?<![\\w$.])${quoted(name)}(?:\\s*(?::[^=\\n]*)?=|\\s+of\\b)\\s*(?:await\\s+)?((?:new\\s+)?[\\w$.]+)\\(`
  const [, maker] = (name && new RegExp(made).exec(text)) || []
  return maker && !NO_MAKER.test(maker) ? `${maker}()` : undefined
}

const LOADED = '(?:await\\s+)?((?:require|import)\\((?:[^()\\n]|\\([^()\\n]*\\))*\\)(?:\\.[\\w$]+)?)'
// `const router = loaded.default || loaded`
const DEFAULT_OF = '([\\w$]+)\\.default\\s*(?:\\|\\||\\?\\?)\\s*\\1\\b'

/**
 * Returns `require('./orders')` for `this.orders` if the text assigns it. For other names, it only returns calls that load
 * any file of a folder, because imports are found by name.
 */
function loadedInto(text: string, router: string): string | undefined {
  const [, name = ''] = /^((?:this\.)?[\w$]+)(?:\.default)?$/.exec(router) ?? []
  if (!name || !/\b(?:require|import)\(/.test(text)) return undefined
  const assigned = (to: string, value: string) =>
    new RegExp(`(?<![\\w$.])${quoted(to)}\\s*=\\s*${value}`).exec(text)?.[1]
  const loaded = assigned(assigned(name, DEFAULT_OF) ?? name, LOADED)
  return loaded && (name.startsWith('this.') || requiredIn(loaded)?.folder !== undefined) ? loaded : undefined
}

/**
 * Returns the list of another file, or else the members of several objects, that a loop mounts:
 * `for (const route of routes) app.use('/api', route.router)`.
 */
function mountedByLoop(call: LoopedCall, each: string, text: string, names: RouterNames): MountPrefix | undefined {
  const { args, of = '' } = call
  const [, member] = new RegExp(`^${quoted(each)}\\.([\\w$]+)$`).exec(args.at(-1) ?? '') ?? []
  if (!member) return undefined
  const on = names.on(call.owner, call.start)
  const isListed = isFromElsewhere(text, of)
  const own = `(?:\\s*\\+\\s*)?\\b${quoted(each)}\\.\\w+|\\$\\{\\s*${quoted(each)}\\.\\w+\\s*\\}`
  const path = args.length > 1 ? (args[0] ?? '').replace(new RegExp(own), '') : ''
  const prefix = path && (prefixIn(text, path) ?? '')
  if (isListed) return { prefix, name: of, isList: true, on }
  const [, field] = new RegExp(`\\b${quoted(each)}\\.(\\w+)`).exec(args.length > 1 ? (args[0] ?? '') : '') ?? []
  return prefix || field
    ? { prefix: field ? `${prefix}|each.${field}|` : prefix, name: member, ofSeveral: true, on }
    : undefined
}

/** Returns the router that a call mounts. */
function mountedBy(call: LoopedCall, text: string, names: RouterNames): MountPrefix | undefined {
  // A single line doesn't show whether a call without a path, or with another call's result, mounts a router.
  const whole = text.includes('\n')
  const { method } = call
  const args = call.args.filter((arg) => !NO_ROUTES.test(arg))
  const isMount = method === 'use' || (method === 'route' && args.length > 1)
  const forwards = method === 'all' && FORWARDED.test(args.at(-1) ?? '')
  if (!isMount && !forwards) return undefined
  // Koa has the path in an inner call: `app.use(mount('/api', orders))`.
  const [, within = '', inner] = /^mount\(\s*(['"`].*?['"`])\s*,\s*(.*)\)$/s.exec(args[0] ?? '') ?? []
  const given = (inner ?? args.at(-1) ?? '').replace(/^await\s+/, '').replace(PASSED_ON, '$2')
  const last = madeBy(text, given) ?? given
  const looped = call.each && mountedByLoop({ ...call, args }, call.each, text, names)
  if (looped) return looped
  // A router that handles a path like this gets requests with the whole path.
  const path = forwards ? '' : inner || args.length > 1 ? prefixIn(text, inner ? within : args[0]) : undefined
  // With a wildcard, the function is middleware: `app.use('/api/*', isUser)`.
  if (path?.endsWith('*')) return undefined
  const [, name, member] = ROUTER.exec(last) ?? (whole ? OTHER_ROUTER.exec(last) : null) ?? []
  const router =
    requiredIn(loadedInto(text, last) ?? last) ??
    (name && { name: names.held(name, call.start), ...(member && { member }) })
  return router && (path !== undefined || whole)
    ? { prefix: joinPath(pluginsAround(text)(call.start), path ?? ''), ...router, on: names.on(call.owner, call.start) }
    : undefined
}

/** Finds calls of a function that mounts its arguments: `function add(path, router) { app.use(path, router) }`. */
function callsOfMounting(text: string, calls: readonly LoopedCall[]): LoopedCall[] {
  const code = codeOf(text, 'script')
  const functionAt = functionsIn(text)
  return calls.flatMap((call) => {
    const [path = '', router = '', ...others] = call.args
    if (call.method !== 'use' || others.length > 0 || !NAME.test(path) || !NAME.test(router)) return []
    const fn = functionAt(call.start)
    const parameters = fn?.parameters.split(',').map((each) => each.trim().replace(/\W.*$/s, '')) ?? []
    if (!parameters.includes(path) || !parameters.includes(router)) return []
    const called = new RegExp(`(?<![\\w$.])(?<!\\bfunction\\s+)${quoted(fn?.name ?? '')}\\(`, 'g')
    return Array.from(code.bare.matchAll(called), ({ 0: all, index }) => {
      const start = index + all.length
      const end = code.pair.get(start - 1) ?? start
      const given = partsBetween(code, start, end)
      return { ...call, args: [path, router].map((each) => given[parameters.indexOf(each)] ?? ''), start, end }
    })
  })
}

/** Returns a call for each path and each router of `app.use(['/api', '/v1'], orders.routes(), users.routes())`. */
function eachMounted(call: LoopedCall, isRouter: RegExp): LoopedCall[] {
  const [first = '', ...others] = call.args
  // Elysia: `app.use([orders, users])`
  if (call.method === 'use' && others.length === 0 && first.startsWith('['))
    return partsOf(first).map((router) => ({ ...call, args: [router] }))
  if (call.method !== 'use' || others.length === 0) return [call]
  const paths = first.startsWith('[') ? partsOf(first) : [first]
  const routers = others.filter(
    (arg, at) => at === others.length - 1 || /\.routes\(\)$/.test(arg) || isRouter.test(arg),
  )
  if (paths.length === 1 && routers.length === 1) return [{ ...call, args: [paths[0] ?? '', ...others] }]
  return paths.flatMap((path) => routers.map((router) => ({ ...call, args: [path, router] })))
}

// Without such a word, a text can only return routers that other files make.
const MAY_MOUNT = /[rR]out|\bapp\b|App\b|erver|xpress|Hono|Koa|Elysia|\.(?:use|all)\(/

function mounts(text: string): MountPrefix[] {
  if (!MAY_MOUNT.test(text)) return text.includes('\n') ? givenNew(text) : []
  const isRouter = new RegExp(`^(?:${receivers(text).source})$`)
  const direct = unrolledCalls(text).flatMap((call) => eachMounted(call, isRouter))
  const calls = [...direct, ...callsOfMounting(text, direct)]
  const names = routerNames(text)
  const mounted = calls.flatMap((call) => mountedBy(call, text, names) ?? [])
  if (!text.includes('\n')) return mounted
  const paths = ownPaths(text)
  const own = Array.from(paths, ([router, prefix]) => ({ prefix, on: router }))
  const returned = givenBack(text, names, isRouter)
  // `const app = createApp()` has the path that the function gives to its router.
  const made = returned.flatMap(({ name = '', on }) => (paths.has(name) ? { prefix: paths.get(name) ?? '', on } : []))
  return [
    ...own,
    ...mounted,
    ...handedOver(text, names, mounted, isRouter),
    ...returned,
    ...givenNew(text),
    ...made,
    ...created(text, isRouter),
    ...listedRouters(text),
    ...disabledMounts(text),
  ]
}

const CREATED = /\b(?:const|let|var)\s+([\w$]+)\s*(?::[^=\n]{1,80})?=\s*(?:await\s+)?([\w$]+)\(/g

/** Finds routers that a function of the program creates: `const app = createApp()`. */
function created(text: string, isRouter: RegExp): MountPrefix[] {
  return Array.from(text.matchAll(CREATED), ([, name = '', maker = '']) =>
    isRouter.test(name) && !NO_MAKER.test(maker) ? [{ prefix: '', name, on: maker }] : [],
  ).flat()
}

const GIVES_BACK = /\breturn\s+(?:\[([^[\]()]*)\]|([\w$]+))\s*(?:;|\}|$)/gm

/** Routers that a function returns are mounted where its caller mounts the result. */
function givenBack(text: string, { held }: RouterNames, isRouter: RegExp): MountPrefix[] {
  const { bare } = codeOf(text, 'script')
  const functionAt = functionsIn(text)
  return [...bare.matchAll(GIVES_BACK)].flatMap(({ 1: list, 2: one = '', index }): MountPrefix[] => {
    const names = (list ?? one).split(',').map((name) => name.trim())
    const fn = functionAt(index)?.name
    return fn
      ? names.filter((name) => isRouter.test(name)).map((name) => ({ prefix: '', name: held(name, index), on: fn }))
      : []
  })
}

// `return table.router('orders')`, `return orders`
const GIVES_NEW = /\breturn\s+(?:await\s+)?(?:([\w$.]+\()|([\w$]+)\s*(?:;|\}|$))/gm

/** The same for routers that another file makes for each caller: `const orders = table.router('orders')`. */
function givenNew(text: string): MountPrefix[] {
  const { bare } = codeOf(text, 'script')
  const functionAt = functionsIn(text)
  return [...bare.matchAll(GIVES_NEW)].flatMap(({ 1: called, 2: returned = '', index }): MountPrefix[] => {
    const { name: on, open = 0 } = functionAt(index) ?? {}
    if (!on) return []
    const maker = called ? `${called})` : madeBy(bare.slice(open, index), returned)
    const [, name, member] = (maker && OTHER_ROUTER.exec(maker)) || []
    return name && isFromElsewhere(text, name)
      ? [{ prefix: '', name, ...(member && { member }), on, isCopy: true }]
      : []
  })
}

/** Finds functions that get a router to add routes to: `orders(app)`, `orders.init(app)`, `orders(...args)`. */
function handedOver(
  text: string,
  { on, held }: RouterNames,
  mounted: readonly MountPrefix[],
  isRouter: RegExp,
): MountPrefix[] {
  const code = codeOf(text, 'script')
  const { bare, pair } = code
  return [...bare.matchAll(HANDED_OVER)].flatMap((call): MountPrefix[] => {
    const { 0: found, 1: name = '', 2: member, 3: given = '', index } = call
    const all = given.startsWith('...')
      ? [given.slice(3)]
      : given.split(/\s*,\s*/).filter((each) => isRouter.test(each))
    // Prefer a router that this file mounts, because it has a path.
    const router = all.find((each) => mounted.some((mount) => mount.name === held(each, index))) ?? all[0]
    if (!router || pair.has(index - 1) || (member && !isFromElsewhere(text, name))) return []
    // `orders(app, '/api')`
    const start = index + found.indexOf('(') + 1
    const others = found.endsWith(',') ? partsBetween(code, start, pair.get(start - 1) ?? start) : []
    const path = others.find((each) => /^(['"`])\/[^'"`]*\1$/.test(each))?.slice(1, -1)
    return [{ prefix: path ? givingPath('', path) : '', name, ...(member && { member }), on: on(router, index) }]
  })
}

// Any function may get a router, so search all files that create one. Git is fast if a pattern begins with literal
// text.
const MOUNTS = '\\.(use|route)\\(|\\((app|router)[,)]|outes\\([.][.][.]args\\)| Router\\(|\\.Router\\(|Hono|Elysia'

export const express: Pack = {
  id: 'typescript/api/express',
  name: 'Express',
  libraries: {
    express: ['Express', 'framework'],
    hono: ['Hono', 'framework'],
    elysia: ['Elysia', 'framework'],
    koa: ['Koa', 'framework'],
    '@koa/router': ['Koa Router', 'framework'],
  },
  roles: [
    {
      layer: 'entry',
      registers: ROUTE,
      handles: HANDLES,
      imports: /^(?:express|elysia|hono(?:\/.+)?|@hono\/zod-openapi|koa|@koa\/router|koa-router)$/,
    },
    { layer: 'entry', registers: STARTS },
  ],
  entries: (text) => [
    ...declaredRoutes(text, () => receivers(text), REQUEST_HANDLER),
    ...describedRoutes(text),
    ...routesOfMethods(text),
    ...routesByFunction(text, () => receivers(text), REQUEST_HANDLER),
  ],
  mounts: { ere: MOUNTS, find: mounts },
  answers,
  example: { api: [example] },
}
