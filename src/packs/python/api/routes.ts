import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { anyPattern } from '../../shared/any-pattern.ts'
import { joinPath } from '../../shared/http.ts'
import { ofLastText } from '../../shared/last-text.ts'
import { argumentOf, type Call, callsOf, textIn } from '../calls.ts'
import { classesOf } from '../classes.ts'
import { fastapi, flask } from '../examples/routers.ts'
import { expanded } from '../functions.ts'
import { methodsOf } from './methods.ts'
import { namespaceMounts } from './namespaces.ts'
import { templatePath } from './paths.ts'
import { LIST_ERE, listMounts, resourceRows, tableMounts } from './router-lists.ts'
import { type RouterNames, routerNames, routersGiven } from './router-names.ts'

const ROUTER =
  /^[ \t]*(?:self\.)?(\w+)\s*(?::[^=\n]*)?=\s*[\w.]*(?:APIRouter|Blueprint|Router(?=\([^()]{0,500}\bprefix\s*=))\(/gm
// Flask-RESTful: `api = Api(blueprint, prefix='/v1')`
const API = /^[ \t]*(\w+)\s*=\s*(?:\w+\.)*\w*Api\(/gm
const INIT = /^[ \t]*(\w+)\.init_app\(/gm
const ROUTE = /^[ \t]*@(\w+(?:\.\w+)*)\.(get|post|put|patch|delete|head|options|api_route|route|websocket)\(/gm
// A decorator that gets the router's method: `@protected_route(router.get, '/orders', [Scope.READ])`
const ROUTE_BY_METHOD =
  /^[ \t]*@(?:\w+\.)*\w+\((?=\s*(?:\w+\.)*(\w+)\.(get|post|put|patch|delete|head|options|api_route|route|websocket)\s*,)/gm
// A decorator of the application for a class with HTTP methods: `@resource('/orders/<id>')`
const CLASS_ROUTE = /^@(\w+)\((?=\s*u?['"])/gm
const HAS_METHODS = /^[ \t]+(?:async\s+)?def\s+(?:get|post|put|patch|delete)\(\s*self\b/m
const ADDED_ROUTE = /^[ \t]*(?:\w+\.)*(\w+)\.add_(api_route|url_rule)\(/gm
// A function of the application that adds routes: `register_view(orders, routes=['/orders'], view_func=Orders.as_view())`
const REGISTERED = /(?<![\w.])\w+\((?=[^()]{0,500}\bview_func\s*=)/g
// Flask-RESTful: `api.add_resource(Order, '/orders', '/orders/<id>')`, also `api.add_org_resource(…)`
const RESOURCE = /^[ \t]*(?:\w+\.)*(\w+)\.add_(?:\w+_)?resource\(/gm
// `add_router` belongs to Django Ninja, `blueprint` to Sanic, `add_subapp` to aiohttp.
const MOUNT = /(?<![\w.])(\w+(?:\.\w+)*)\.(include_router|register_blueprint|blueprint|mount|add_router|add_subapp)\(/g
// `functools.partial(app.register_blueprint, orders, url_prefix='/orders')`
const MOUNT_LATER = /\bpartial\((?=\s*(\w+(?:\.\w+)*)\.(include_router|register_blueprint)\s*,)/g
const PATH_FIRST = /^(?:mount|add_router|add_subapp)$/
// Sanic: `api = Blueprint.group(orders, users, url_prefix='/api')`
const GROUP = /^[ \t]*(\w+)\s*=\s*Blueprint\.group\(/gm
const DECLARES =
  /^\w+\s*(?::.*)?=\s*[[(]\s*\(\s*[A-Z]\w*,\s*u?['"]|@(?:\w+\.)+\w+\(|@\w+\(\s*(?:[\w.]+\.\w+\s*,|u?['"]\/)|\.add_(?:api_route|url_rule|\w*resource)\(|\bview_func\s*=/m

function rootsOf(text: string, decorator: string, call: Call): string[] {
  if (decorator === 'websocket') return ['WS']
  return decorator.endsWith('route') ? (methodsOf(text, call) ?? ['GET']) : [decorator.toUpperCase()]
}

const routersIn = ofLastText((text): readonly Call[] => [...callsOf(text, ROUTER), ...callsOf(text, API)])

/** Returns the prefixes that are set when routers are created, by router. */
function ownPaths(text: string, nameAt: RouterNames): Map<string, string> {
  const found = routersIn(text).flatMap((call): [string, string][] => {
    const path = textIn(text, argumentOf(call, 'prefix') ?? argumentOf(call, 'url_prefix'))
    return path === undefined ? [] : [[nameAt(call.names[0] ?? '', call.start), templatePath(path)]]
  })
  return new Map(found)
}

/** Returns a function that finds the first function or class after a position. Positions must be ascending. */
function definitionFinder(text: string): (from: number) => { kind?: string; name?: string; bases?: string } {
  const definitions = text.matchAll(/^[ \t]*(?:async\s+)?(def|class)\s+(\w+)(?:\(([^()]*)\))?/gm)
  let next = definitions.next()
  return (from) => {
    while (!next.done && next.value.index < from) next = definitions.next()
    const [, kind, name, bases] = next.value ?? []
    return { kind, name, bases }
  }
}

/** Returns the routes of a call for its path: one for each HTTP method. */
type Declare = (call: Call, kind: string, more?: Partial<EntryDefinition>) => EntryDefinition[]

function declarer(text: string): Declare {
  const nameAt = routerNames(text, routersIn(text))
  const own = ownPaths(text, nameAt)
  return (call, kind, more = {}) => {
    const on = nameAt(call.names[0] ?? '', call.start)
    // A call may only add to the path: `@app.route(scoped('/orders'))`
    const given = argumentOf(call, 'path|rule', 0)?.replace(/^[\w.]+\(\s*((['"])[^'"]*\2)\s*\)$/, '$1')
    const path = textIn(text, given)
    if (path === undefined) return []
    // Slack apps have an `options` method, too, but it gets an id.
    if (kind === 'options' && path && !path.includes('/')) return []
    const field = joinPath(own.get(on) ?? '', templatePath(path))
    return rootsOf(text, kind, call).map((root) => ({ api: 'http', root, field, line: call.line, on, ...more }))
  }
}

function entries(text: string): EntryDefinition[] {
  if (!DECLARES.test(text)) return []
  const declare = declarer(text)
  return [...decorated(text, declare), ...added(text, declare), ...resources(text, declare)].sort(
    (a, b) => a.line - b.line,
  )
}

const isNamed = (arg: string) => /^\w+\s*=/.test(arg)

/** A class handles the methods that it defines, at each of the paths. */
const handledByClass = (declare: Declare, call: Call, paths: readonly string[], handler?: string) =>
  paths
    .filter((path) => !isNamed(path))
    .flatMap((path) => declare({ ...call, args: [path] }, 'all', { handler, view: 'itself' }))

function decorated(text: string, declare: Declare): EntryDefinition[] {
  const definitionAfter = definitionFinder(text)
  const byMethod = callsOf(text, ROUTE_BY_METHOD).map((call) => ({ ...call, args: call.args.slice(1) }))
  return [...callsOf(text, ROUTE), ...byMethod, ...callsOf(text, CLASS_ROUTE)]
    .sort((a, b) => a.start - b.start)
    .flatMap((call) => {
      const { kind, name, bases = '' } = definitionAfter(call.end)
      const [, method] = call.names
      if (!method) {
        const found = kind === 'class' && classesOf(text).find((each) => each.name === name)
        const isPath = textIn(text, call.args[0])?.startsWith('/')
        return found && isPath && HAS_METHODS.test(found.body) ? handledByClass(declare, call, call.args, name) : []
      }
      if (kind !== 'class') return declare(call, method)
      // Flask-Smorest has MethodView, Flask-RESTX Resource. Other decorators for classes define paths differently.
      return /\b\w*(?:MethodView|Resource)\b/.test(bases) ? handledByClass(declare, call, call.args, name) : []
    })
}

function added(text: string, declare: Declare): EntryDefinition[] {
  const handled = (call: Call, handler = ''): EntryDefinition[] => {
    if (!/^[\w.]+(?:\(.*\))?$/s.test(handler)) return []
    const isClass = /\.as_view\(/.test(handler)
    if (isClass && argumentOf(call, 'methods') === undefined) return declare(call, 'all', { handler, view: 'itself' })
    return declare(call, 'route', { handler }).map((route) => {
      const method = route.root.toLowerCase()
      return isClass ? { ...route, view: [[method, method]] } : route
    })
  }
  const byRouter = expanded(text, callsOf(text, ADDED_ROUTE)).flatMap((call) =>
    // Flask's `endpoint` is only a name.
    handled(call, call.names[1] === 'url_rule' ? argumentOf(call, 'view_func', 2) : argumentOf(call, 'endpoint', 1)),
  )
  const byFunction = (text.includes('view_func') ? callsOf(text, REGISTERED) : []).flatMap((call) => {
    const paths = call.args.flatMap((arg) => arg.match(/(?<==\s*\[?|^|,\s*)(['"])\/(?:(?!\1).)*\1/g) ?? [])
    const names = [call.args[0] ?? '']
    return paths.flatMap((path) =>
      handled({ ...call, names, args: [path, ...call.args.filter(isNamed)] }, argumentOf(call, 'view_func')),
    )
  })
  return [...byRouter, ...byFunction]
}

const resources = (text: string, declare: Declare): EntryDefinition[] =>
  [...callsOf(text, RESOURCE), ...resourceRows(text)].flatMap((call) => {
    const [handler = '', ...paths] = call.args
    return /^[\w.]+$/.test(handler) ? handledByClass(declare, call, paths, handler) : []
  })

// `orders.router`, `app=api`, `orders.make_router(db)`
const MOUNTED = /^(?:\w+\s*=\s*)?(\w+)(?:\.(\w+))?(?:\(.*\))?$/s

// `Orders(db).router`
const OF_NEW_OBJECT = /^((?:\w+\.)?[A-Z]\w*)\(.*\)\.\w+$/s

/**
 * Returns `make_orders()` for `orders` if the text contains `orders = make_orders(db)`, and `Orders` for `orders.router` if
 * it contains `orders = Orders(db)`. Otherwise, it returns the router itself.
 */
function madeBy(text: string, router = ''): string {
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

function mounts(text: string): MountPrefix[] {
  const nameAt = routerNames(text, routersIn(text))
  // Flask drops the prefix of a blueprint that is registered at another one.
  const blueprints = new Set(
    routersIn(text)
      .filter((call) => argumentOf(call, 'prefix') === undefined)
      .map(({ names: [name = ''], start }) => nameAt(name, start)),
  )
  const own = Array.from(ownPaths(text, nameAt), ([on, prefix]): MountPrefix => {
    return { prefix, on, ...(blueprints.has(on) && { isReplaceable: true }) }
  })
  const later = callsOf(text, MOUNT_LATER).map((call) => ({ ...call, args: call.args.slice(1) }))
  const mounted = expanded(text, [...callsOf(text, MOUNT), ...later]).flatMap((call): MountPrefix[] => {
    const { names, args, start } = call
    const [on = '', kind = ''] = names
    const isPathFirst = PATH_FIRST.test(kind)
    const prefix = templatePath(textIn(text, isPathFirst ? args[0] : argumentOf(call, '(?:url_)?prefix')) ?? '')
    const router = args[isPathFirst ? 1 : 0] ?? ''
    const [, module, last] = /^['"]([\w.]+)\.(\w+)['"]$/.exec(router) ?? []
    if (module) return [{ prefix, module, member: last, on: nameAt(on, start) }]
    const [, name, member] = MOUNTED.exec(madeBy(text, router)) ?? []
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
    ...own,
    ...givenBack(text, nameAt),
    ...routersGiven(text, routersIn(text), nameAt),
  ]
}

export const pythonRoutes: Pack = {
  id: 'python/api/routes',
  name: 'FastAPI and Flask',
  libraries: {
    fastapi: ['FastAPI', 'framework'],
    flask: ['Flask', 'framework'],
    starlette: ['Starlette', 'framework'],
    quart: ['Quart', 'framework'],
    litestar: ['Litestar', 'framework'],
  },
  roles: [
    {
      layer: 'entry',
      registers: anyPattern(
        /^[ \t]*@\w+\.(?:get|post|put|patch|delete|api_route|route)\(\s*['"]/m,
        /=\s*(?:\w+\.)?(?:APIRouter|Blueprint|FastAPI|Flask|Litestar|Quart|Starlette)\(/m,
        /^class\s+\w+\((?:\w+\.)?(?:MethodView|Resource|RequestHandler)\)/m,
      ),
      imports: /^(?:aiohttp\.web|fastapi|flask|litestar|quart|sanic|starlette|tornado)(?:\.|$)/,
      // Comments also mention requests, perhaps those that the code sends.
      uses: /\bimport\s.{0,200}\b[rR]equest\b|[(,]\s*[rR]equest\s*[:,)]|\b(?:jsonify|render_template)\(|\bRouter\b|\bself\.(?:finish|get_argument|render|set_status|write)\(/,
    },
  ],
  entries,
  mounts: {
    ere: `(include_router|register_blueprint|APIRouter|Blueprint|Blueprint\\.group|Api|[nN]amespace|add_router|add_subapp|\\.(mount|blueprint))\\(|${LIST_ERE}`,
    find: mounts,
  },
  example: { api: [fastapi, flask] },
}
