import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { argumentOf, type Call, callsOf, textIn } from '../calls.ts'
import { expanded } from '../functions.ts'
import { methodsOf } from './methods.ts'
import { patternPath, templatePath } from './paths.ts'

// aiohttp: `web.get('/orders', list)`, `app.router.add_post('/orders', place)`; also `app.add_route(…)` of other libraries.
// Pyramid's `config.add_route(…)` has no handler.
const ADDED = /\b(?:web\.|(?!config\.)\w+\.add_)(get|post|put|patch|delete|head|options|view|route)\(/g
// A function of the application: `server.register_endpoint('/orders', Method.GET | Method.POST, self.list)`
const REGISTERED = /\.(?:register_|add_(?!(?:api_)?route\b))(?:\w+_)?(?:endpoint|route|handler)\(/g
// Starlette: `Route('/orders', list, methods=['GET'])`
const ROUTE = /(?<![\w.])(WebSocketRoute|Route)\(/g
const MOUNT = /(?<![\w.])Mount\(/g
// Tornado: `(r'/orders/(\d+)', OrderHandler)` in a list, `url(r'/orders', OrdersHandler)`
const ROW = /(?:(?=\()(?<=[[,]\s*)|\b(?:url|URLSpec))\((?=\s*[rfu]{0,2}['"])/g

const imports = (module: string) => new RegExp(`^[ \\t]*(?:from|import)[ \\t]+${module}\\b`, 'm')
const USES_AIOHTTP = imports('aiohttp')
const USES_STARLETTE = imports('(?:starlette|fastapi)')
export const USES_TORNADO = imports('tornado')

const USES_FALCON = imports('falcon')

const CLASS = /^(?:\w+\.)*[A-Z]\w*$/

type Route = Pick<EntryDefinition, 'root' | 'field' | 'view'>

const entry = ({ line }: Call, handler: string, route: Route): EntryDefinition => ({
  api: 'http',
  line,
  ...(/^[\w.]+$/.test(handler) && { handler }),
  ...route,
})

/** A class without given methods handles those that it defines. */
function entriesFor(call: Call, handler: string, field: string, methods?: readonly string[]): EntryDefinition[] {
  if (!methods && CLASS.test(handler)) return [entry(call, handler, { root: 'ALL', field, view: 'itself' })]
  return (methods ?? ['GET']).map((root) => entry(call, handler, { root, field }))
}

/** Falcon gets an object: `app.add_route('/orders', Orders(db))`, or `orders` after `orders = Orders(db)`. */
function classOf(text: string, handler: string): string {
  const object = /^\w+$/.test(handler) ? new RegExp(`^[ \\t]*${handler}\\s*=\\s*(.+)`, 'm').exec(text)?.[1] : handler
  return /^((?:\w+\.)*[A-Z]\w*)\(/.exec(object ?? '')?.[1] ?? handler
}

/** Path and handler come in either order, and aiohttp's method before them. */
function addedRoutes(text: string): EntryDefinition[] {
  const isFalcon = USES_FALCON.test(text)
  return expanded(text, callsOf(text, ADDED)).flatMap((call) => {
    const [kind = ''] = call.names
    const texts = call.args.map((arg) => (/['"]/.test(arg) ? textIn(text, arg) : undefined))
    const at = texts.findIndex((each) => /^[/|]/.test(each ?? ''))
    const given = call.args.find((arg, index) => texts[index] === undefined && !/^\w+\s*=/.test(arg))
    if (at === -1 || !given) return []
    const handler = isFalcon ? classOf(text, given) : given
    const field = joinPath(templatePath(texts[at]!))
    const method = kind === 'route' ? texts[at - 1] : kind
    if (!method || method === 'view') return entriesFor(call, handler, field, methodsOf(text, call))
    return entriesFor(call, handler, field, [method === '*' ? 'ALL' : method.toUpperCase()])
  })
}

const METHODS = new Set(['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS'])

/** Returns the methods in `'GET'`, `['GET', 'POST']`, `Method.GET | Method.POST` or `Method.all()`; undefined for anything else. */
function methodsIn(arg: string): string[] | undefined {
  const words = arg.replace(/\b\w+\./g, '').match(/\w+/g)
  if (words?.join().toLowerCase() === 'all') return ['ALL']
  return words?.every((word) => METHODS.has(word)) ? words : undefined
}

/** The arguments show whether a function registers a route: a path, then HTTP methods and the handler in any order. */
const registeredRoutes = (text: string): EntryDefinition[] =>
  expanded(text, callsOf(text, REGISTERED)).flatMap((call) => {
    const [path, ...others] = call.args.map((arg) => arg.replace(/^\w+\s*=(?!=)\s*/, ''))
    const field = textIn(text, path)
    const handler = others.find((arg) => /^[a-z_][\w.]*$/.test(arg) && !methodsIn(arg))
    const methods = others.map(methodsIn).find(Boolean)
    return field?.startsWith('/') && handler && methods
      ? entriesFor(call, handler, joinPath(field.includes('(?P') ? patternPath(field) : templatePath(field)), methods)
      : []
  })

/** Returns the mounts of a text, with their whole path in it. */
function mountsIn(text: string): (Call & { path: string })[] {
  if (!text.includes('Mount(')) return []
  const calls = callsOf(text, MOUNT).map((call) => ({ call, own: textIn(text, argumentOf(call, 'path', 0)) ?? '' }))
  return calls.map(({ call }) => {
    const around = calls.filter((other) => other.call.start <= call.start && call.end <= other.call.end)
    return { ...call, path: joinPath(...around.map(({ own }) => templatePath(own))) }
  })
}

function starletteRoutes(text: string): EntryDefinition[] {
  const mounts = mountsIn(text)
  return callsOf(text, ROUTE).flatMap((call) => {
    const own = textIn(text, argumentOf(call, 'path', 0))
    const handler = argumentOf(call, 'endpoint', 1)
    if (own === undefined || !handler) return []
    const under = mounts.findLast(({ start, end }) => start < call.start && call.end < end)?.path ?? ''
    const field = joinPath(under, templatePath(own))
    return entriesFor(call, handler, field, call.names[0] === 'WebSocketRoute' ? ['WS'] : methodsOf(text, call))
  })
}

function tornadoRoutes(text: string): EntryDefinition[] {
  return callsOf(text, ROW).flatMap((call) => {
    const [path, handler = ''] = call.args
    // `f'{prefix}'` is the start page.
    const own = textIn(text, path)?.replace(/^\|[\w.]+\|$/, '/') ?? ''
    return /^\^?[/|]/.test(own) && CLASS.test(handler) ? entriesFor(call, handler, joinPath(patternPath(own))) : []
  })
}

function entries(text: string): EntryDefinition[] {
  return [
    ...(/\.(?:register|add)_\w*(?:endpoint|route|handler)\(/.test(text) ? registeredRoutes(text) : []),
    ...(text.includes('.add_route(') || (text.includes('aiohttp') && USES_AIOHTTP.test(text)) ? addedRoutes(text) : []),
    ...(text.includes('Route(') && USES_STARLETTE.test(text) ? starletteRoutes(text) : []),
    ...(text.includes('tornado') && USES_TORNADO.test(text) ? tornadoRoutes(text) : []),
  ]
}

/** `Mount('/orders', app=orders.app)`, `Mount('/orders', routes=order_routes)` */
const mounts = (text: string): MountPrefix[] =>
  mountsIn(text).flatMap((call) => {
    const mounted = argumentOf(call, 'app|routes', 1)
    const [, name, member] = /^(\w+)(?:\.(\w+))?$/.exec(mounted ?? '') ?? []
    return name ? [{ prefix: call.path, name, ...(member && { member }) }] : []
  })

export const pythonRouteTables: Pack = {
  id: 'python/api/route-tables',
  name: 'aiohttp, Starlette and Tornado',
  libraries: { tornado: ['Tornado', 'framework'] },
  roles: [
    {
      layer: 'entry',
      registers: /\.add_routes\(|\.router\.add_\w+\(|\btornado\.web\.Application\(|(?<![\w.])Route\(\s*['"]\//,
    },
  ],
  entries,
  entriesEre:
    '\\.add_routes?\\(|\\.register_[a-z_]*(endpoint|route|handler)\\(|\\.router\\.add_|Route\\(|import tornado|from tornado',
  mounts: { ere: 'Mount\\(', find: mounts },
}
