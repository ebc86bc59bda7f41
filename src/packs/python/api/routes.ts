import { basename, dirname } from 'node:path/posix'
import type { EntryDefinition, Pack } from '../../contract.ts'
import { anyPattern } from '../../shared/any-pattern.ts'
import { joinPath } from '../../shared/http.ts'
import { argumentOf, type Call, callsOf, textIn } from '../calls.ts'
import { classesOf } from '../classes.ts'
import { fastapi, flask } from '../examples/routers.ts'
import { expanded } from '../functions.ts'
import { registeredViews } from './flask-classful.ts'
import { methodsOf } from './methods.ts'
import { mounts } from './mounts.ts'
import { templatePath } from './paths.ts'
import { LIST_ERE, resourceRows } from './router-lists.ts'
import { routerNames } from './router-names.ts'
import { ownPaths, RESOURCE, routersIn } from './routers.ts'

const ROUTE = /^[ \t]*@(\w+(?:\.\w+)*)\.(get|post|put|patch|delete|head|options|api_route|route|websocket)\(/gm
// A decorator that gets the router's method: `@protected_route(router.get, '/orders', [Scope.READ])`
const ROUTE_BY_METHOD =
  /^[ \t]*@(?:\w+\.)*\w+\((?=\s*(?:\w+\.)*(\w+)\.(get|post|put|patch|delete|head|options|api_route|route|websocket)\s*,)/gm
// A decorator of the application for a class with HTTP methods: `@resource('/orders/<id>')`
const CLASS_ROUTE = /^@(\w+)\((?=\s*u?['"])/gm
// Bottle: `@route('/orders')`, `@post('/orders')`. The empty group stands for the router.
const BARE_ROUTE = /^@()(get|post|put|patch|delete|route)\(/gm
const USES_BOTTLE = /^from[ \t]+bottle[ \t]+import\b/m
const HAS_METHODS = /^[ \t]+(?:async\s+)?def\s+(?:get|post|put|patch|delete)\(\s*self\b/m
// `app.route('/ping')(ping)`
const CALLED =
  /^[ \t]*(\w+(?:\.\w+)*)\.(get|post|put|patch|delete|head|options|api_route|route)\((?=[^()\n]*\)\((\w+(?:\.\w+)*)\))/gm
const ADDED_ROUTE = /^[ \t]*(\w+(?:\.\w+)*)\.add_(api_route|url_rule)\(/gm
// A function of the application that adds routes: `register_view(orders, routes=['/orders'], view_func=Orders.as_view())`
const REGISTERED = /(?<![\w.])\w+\((?=[^()]{0,500}\bview_func\s*=)/g
// Most texts have no route. Each alternative starts with characters that are rare, and looks back from there.
const DECLARES =
  /=\s*[[(]\s*\(\s*[A-Z]\w*,\s*u?['"]|@(?:\w+\.)+\w+\(|@\w+\(\s*(?:[\w.]+\.\w+\s*,|u?['"]\/)|\.add_(?:api_route|url_rule|\w*resource)\(|\bview_func\s*=|\.register\((?<=^[ \t]*[A-Z]\w*\.register\()|\)\(\w(?<=\.\w+\([^()\n]*\)\(\w)/m

function rootsOf(text: string, decorator: string, call: Call): string[] {
  if (decorator === 'websocket') return ['WS']
  return decorator.endsWith('route') ? (methodsOf(text, call) ?? ['GET']) : [decorator.toUpperCase()]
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

// `@octoprint.plugin.BlueprintPlugin.route('/orders')` in the folder of a plugin
const OF_PLUGIN = /\bBlueprintPlugin$/
const pluginPath = (path: string): string => `/plugin/${basename(dirname(path)).replace(/^octoprint_/i, '')}`

function declarer(text: string, file: string): Declare {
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
    const base = OF_PLUGIN.test(call.names[0] ?? '') ? pluginPath(file) : own.get(on)
    const field = joinPath(base ?? '', templatePath(path))
    return rootsOf(text, kind, call).map((root) => ({ api: 'http', root, field, line: call.line, on, ...more }))
  }
}

function entries(text: string, path: string): EntryDefinition[] {
  if (!DECLARES.test(text)) return []
  const declare = declarer(text, path)
  return [
    ...decorated(text, declare),
    ...added(text, declare),
    ...resources(text, declare),
    ...views(text, declare),
  ].sort((a, b) => a.line - b.line)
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
  const bare = text.includes('bottle') && USES_BOTTLE.test(text) ? callsOf(text, BARE_ROUTE) : []
  return [...callsOf(text, ROUTE), ...bare, ...byMethod, ...callsOf(text, CLASS_ROUTE)]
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
  const called = callsOf(text, CALLED).flatMap((call) => declare(call, call.names[1] ?? '', { handler: call.names[2] }))
  return [...byRouter, ...byFunction, ...called]
}

const views = (text: string, declare: Declare): EntryDefinition[] =>
  text.includes('.register(')
    ? registeredViews(text, routerNames(text, routersIn(text))).flatMap((call) =>
        declare(call, 'all', { handler: call.args[1], view: 'by name' }),
      )
    : []

const resources = (text: string, declare: Declare): EntryDefinition[] =>
  [...callsOf(text, RESOURCE), ...resourceRows(text)].flatMap((call) => {
    const [handler = '', ...paths] = call.args
    return /^[\w.]+$/.test(handler) ? handledByClass(declare, call, paths, handler) : []
  })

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
    ere: `(include_router|register_blueprint|Router|Blueprint|Blueprint\\.group|Api|[nN]amespace|add_router|add_subapp|\\.(mount|blueprint|add_routes))\\(|= [A-Z][A-Za-z]*\\(app|${LIST_ERE}`,
    find: mounts,
  },
  example: { api: [fastapi, flask] },
}
