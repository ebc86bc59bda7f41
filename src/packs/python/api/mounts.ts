import { keeping } from '../../../../common/once.ts'
import type { MountPrefix } from '../../contract.ts'
import { givingPath } from '../../shared/given-paths.ts'
import { ofLastText } from '../../shared/last-text.ts'
import { argumentOf, callsOf, textIn } from '../calls.ts'
import { classesOf } from '../classes.ts'
import { expanded } from '../functions.ts'
import { namespaceMounts } from './namespaces.ts'
import { templatePath } from './paths.ts'
import { pathGiven, prefixAt } from './prefixes.ts'
import { listMounts, tableMounts } from './router-lists.ts'
import { type RouterNames, routerNames, routersGiven } from './router-names.ts'
import { API, ownPaths, RESOURCE, ROUTER, routersIn } from './routers.ts'

// `add_router` belongs to Django Ninja, `blueprint` to Sanic, `add_subapp` and `add_routes` to aiohttp.
const MOUNT =
  /(?<![\w.])(\w+(?:\.\w+)*)\.(include_router|register_blueprint|blueprint|mount|add_router|add_subapp|add_routes)\(/g
// `functools.partial(app.register_blueprint, orders, url_prefix='/orders')`
const MOUNT_LATER = /\bpartial\((?=\s*(\w+(?:\.\w+)*)\.(include_router|register_blueprint)\s*,)/g
const PATH_FIRST = /^(?:mount|add_router|add_subapp)$/
// Sanic: `api = Blueprint.group(orders, users, url_prefix='/api')`
const GROUP = /^[ \t]*(\w+)\s*=\s*Blueprint\.group\(/gm
// Flask-RESTX: `api.init_app(blueprint)`
const INIT = /^[ \t]*(\w+)\.init_app\(/gm

const APP = /^[ \t]*(\w+)\s*(?::[^=\n]*)?=\s*(?:\w+\.)?(?:FastAPI|Flask|Quart)\(/gm

// `orders.router`, `app=api`, `orders.make_router(db)`
const MOUNTED = /^(?:\w+\s*=\s*)?(\w+)(?:\.(\w+))?(?:\(.*\))?$/s

// `Orders(db).router`
const OF_NEW_OBJECT = /^((?:\w+\.)?[A-Z]\w*)\(.*\)\.\w+$/s

/**
 * Returns `make_orders()` for `orders` if the text contains `orders = make_orders(db)`, and `Orders` for `orders.router` if
 * it contains `orders = Orders(db)`, or for `orders` if this is a parameter of that type. Otherwise, it returns the router
 * itself.
 */
function madeBy(text: string, given: string): string {
  const router = given.replace(/^self\.(?=\w+$)/, '')
  const typed =
    /^\w+$/.test(router) && new RegExp(`[(,]\\s*${router}\\s*:\\s*((?:\\w+\\.)?[A-Z]\\w*)\\s*[,)]`).exec(text)
  if (typed && !/(?:APIRouter|Blueprint)$/.test(typed[1]!)) return typed[1]!
  const [, object] = /^(\w+)\.\w+$/.exec(router) ?? []
  const created = object && new RegExp(`^[ \\t]*${object}\\s*=\\s*((?:\\w+\\.)?[A-Z]\\w*)\\(`, 'm').exec(text)
  const [, type] = created || (OF_NEW_OBJECT.exec(router) ?? [])
  if (type) return type
  const isCreatedHere = routersIn(text).some(({ names: [name] }) => name === router)
  const made =
    !isCreatedHere &&
    /^\w+$/.test(router) &&
    new RegExp(`^[ \\t]*${router}\\s*=\\s*((?:\\w+\\.)?[a-z]\\w*)\\(`, 'm').exec(text)
  return made ? `${made[1]}()` : router
}

const makersIn = ofLastText((text) => keeping((router) => madeBy(text, router)))

const GIVES_BACK = /^([ \t]+)return[ \t]+(\w+)[ \t]*$/gm

/** Routers that a function returns are mounted where its caller mounts the result. */
function givenBack(text: string, nameAt: RouterNames): MountPrefix[] {
  const routers = new Set(callsOf(text, ROUTER).map(({ names: [name] }) => name))
  return Array.from(text.matchAll(GIVES_BACK), ({ 1: indent = '', 2: name = '', index }): MountPrefix[] => {
    if (!routers.has(name)) return []
    const functions = [...text.slice(0, index).matchAll(/^([ \t]*)(?:async\s+)?def\s+(\w+)/gm)]
    const on = functions.findLast(([, outer = '']) => outer.length < indent.length)?.[2]
    return on ? [{ prefix: '', name: nameAt(name, index), on }] : []
  }).flat()
}

// `api = Service(app)`. `Api(app)` is a router of a library.
const OBJECT = /^(\w+)\s*=\s*(?!\w*Api\()([A-Z]\w*)\((?=\s*app\b)/gm
const OWN_ROUTER = /^[ \t]+self\.\w+\s*=\s*(?:\w+\.)*(?:APIRouter|Blueprint)\(/gm

/** An object may add the routes that it gets to a router of its own, whose prefix is in its class. */
function objectMounts(text: string): MountPrefix[] {
  const objects = callsOf(text, OBJECT).map(({ names: [name, on] }) => ({ prefix: '', name, on }))
  const classes = callsOf(text, OWN_ROUTER).flatMap((call): MountPrefix[] => {
    const on = classesOf(text).findLast(({ line }) => line < call.line)?.name
    const prefix = templatePath(textIn(text, argumentOf(call, '(?:url_)?prefix')) ?? '')
    return on && prefix ? [{ prefix, on }] : []
  })
  return [...objects, ...classes]
}

/** Flask drops the prefix of a blueprint that is registered at another one. */
function ownMounts(text: string, nameAt: RouterNames): MountPrefix[] {
  const blueprints = routersIn(text).filter((call) => argumentOf(call, 'prefix') === undefined)
  const replaceable = new Set(blueprints.map(({ names: [name = ''], start }) => nameAt(name, start)))
  return Array.from(ownPaths(text, nameAt), ([on, prefix]) => ({
    prefix,
    on,
    ...(replaceable.has(on) && { isReplaceable: true }),
  }))
}

// Most texts can be excluded by a faster pattern.
const MAY_MOUNT = /rout|blueprint|bp|namespace|_ns|resource|api\(|\.mount\(|add_subapp|flask\(|quart\(|\(\s*app\b/i

// `import_module('shop.orders').router`
const IMPORTED = /^(?:importlib\.)?import_module\((.*)\)\.(\w+)$/s

/** Returns where a file mounts its routers, and those of others. */
export function mounts(text: string): MountPrefix[] {
  if (!MAY_MOUNT.test(text)) return []
  const nameAt = routerNames(text, routersIn(text))
  const later = callsOf(text, MOUNT_LATER).map((call) => ({ ...call, args: call.args.slice(1) }))
  const mounted = expanded(text, [...callsOf(text, MOUNT), ...later]).flatMap((call): MountPrefix[] => {
    const { names, args, start } = call
    const [on = '', kind = ''] = names
    const isPathFirst = PATH_FIRST.test(kind)
    const given = isPathFirst ? args[0] : argumentOf(call, '(?:url_)?prefix')
    const own = templatePath(prefixAt(text, start, given) ?? '')
    const router = args[isPathFirst ? 1 : 0] ?? ''
    const [, module, last] = /^['"]([\w.]+)\.(\w+)['"]$/.exec(router) ?? []
    if (module) return [{ prefix: own, module, member: last, on: nameAt(on, start) }]
    const [, written, attribute] = IMPORTED.exec(router) ?? []
    const imported = textIn(text, written)
    if (imported) return [{ prefix: own, module: imported, member: attribute, on: nameAt(on, start) }]
    const [, name, member] = MOUNTED.exec(makersIn(text)(router)) ?? []
    // `app.include_router(create_router(Order, prefix='/orders'))`
    const [, made] = /^[\w.]+\((.*)\)$/s.exec(router) ?? []
    const path = made && pathGiven(text, { args: made.split(/\s*,\s*/) })
    const prefix = path ? givingPath(own, path) : own
    return name ? [{ prefix, name: nameAt(name, start), ...(member && { member }), on: nameAt(on, start) }] : []
  })
  const grouped = callsOf(text, GROUP).flatMap((call): MountPrefix[] => {
    const prefix = templatePath(textIn(text, argumentOf(call, 'url_prefix')) ?? '')
    return call.args.flatMap((each) => (/^\w+$/.test(each) ? { prefix, name: each, on: call.names[0] } : []))
  })
  const apis = callsOf(text, API)
  const initialized = callsOf(text, INIT).filter(({ names: [name] }) => apis.some((api) => api.names[0] === name))
  const on = [...apis, ...initialized].flatMap(({ names: [name], args: [outer = ''], start }): MountPrefix[] =>
    name && /^\w+$/.test(outer) ? [{ prefix: '', name: nameAt(name, start), on: nameAt(outer, start) }] : [],
  )
  if (!text.includes('\n')) return mounted
  return [
    ...mounted,
    ...grouped,
    ...tableMounts(text, callsOf(text, RESOURCE), nameAt),
    ...listMounts(text, nameAt),
    ...namespaceMounts(text, nameAt),
    ...on,
    ...ownMounts(text, nameAt),
    ...objectMounts(text),
    ...givenBack(text, nameAt),
    ...routersGiven(text, routersIn(text), nameAt),
    ...routersGiven(text, callsOf(text, APP), nameAt).filter(({ prefix }) => prefix),
  ]
}
