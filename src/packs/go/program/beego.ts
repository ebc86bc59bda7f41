import { posix } from 'node:path'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { ClassValue, itemsIn, List, type PathText, Thing, type Value } from '../../program/values.ts'
import { folderOf } from '../packages.ts'
import { pathOf } from './router-methods.ts'

const generated = new WeakMap<Interpreter, Thing>()

/** Returns the table that generated code fills with the routes of each controller: `GlobalControllerRouter`. */
export function controllerRoutes(run: Interpreter): Thing {
  const known = generated.get(run) ?? new Thing('GlobalControllerRouter')
  generated.set(run, known)
  return known
}

/** Adds the generated routes of controllers: `web.NSInclude(&orders.Controller{})`. */
function include(run: Interpreter, given: readonly Given[], call: Call): Thing {
  const result = new Thing()
  for (const { value, code } of given) {
    const type = typeOf(run, value)
    if (!type) continue
    const folder = posix.basename(folderOf(type.scope.file))
    for (const [key, routes] of controllerRoutes(run).fields) {
      if (!key.endsWith(`${folder}:${type.code.name}`) || !(routes instanceof List)) continue
      for (const route of routes.items) {
        const [path, method, methods] = ['Router', 'Method', 'AllowHTTPMethods'].map((name) =>
          run.force(run.member(route, name)),
        )
        const allowed = methods instanceof List ? methods.items.map((each) => `${each}`.toUpperCase()) : ['ALL']
        const handler = { value: run.member(value, `${method}`), code }
        run.addRoute(result, allowed, run.textOf(path) ?? '', handler, call)
      }
    }
  }
  return result
}

const VERBS = /^(?:Get|Post|Put|Patch|Delete|Head|Options)$/
/** Beego calls these methods before or after others. */
const HOOKS = /^(?:Init|Prepare|NestPrepare|Finish|URLMapping)$/

/** Adds a route for each method of a controller: `/order/list` for `(*OrderController) List`. */
function addMethods(run: Interpreter, { value, code }: Given, prefix: PathText, call: Call): Thing {
  const result = new Thing()
  const type = typeOf(run, value)
  const controller = type?.code.name.replace(/Controller$/, '').toLowerCase()
  for (const name of (type && run.language.methodNames?.(type)) ?? [])
    if (/^[A-Z]/.test(name) && !HOOKS.test(name)) {
      const path = run.join([prefix, `/${controller}/${name.toLowerCase()}`])
      run.addRoute(result, ['ALL'], path, { value: run.member(value, name), code }, call)
    }
  return result
}

function typeOf(run: Interpreter, value: Value): ClassValue | undefined {
  const controller = run.force(value)
  const type = controller instanceof Thing ? controller.type : undefined
  return type instanceof ClassValue ? type : undefined
}

/** Calls a function of Beego that adds routes or returns a group of them; returns undefined for others. */
export function callBeego(run: Interpreter, name: string, given: readonly Given[], call: Call): Value | undefined {
  if (/^(?:NS)?Include$/.test(name)) return include(run, given, call)
  if (/^(?:NS)?AutoRouter$/.test(name) && given[0]) return addMethods(run, given[0], '', call)
  const path = pathOf(run, given[0]?.value ?? null)
  if (path === undefined) return undefined
  if (/^(?:NS)?AutoPrefix$/.test(name) && given[1]) return addMethods(run, given[1], path, call)
  // `web.Router("/orders", &controllers.Orders{}, "get:List;post:Create")`
  if (/^(?:NS)?Router$/.test(name)) {
    const result = new Thing()
    const controller = given[1]
    const list = run.textOf(given[2]?.value ?? '')
    const type = controller && typeOf(run, controller.value)
    const own = ((type && run.language.methodNames?.(type)) ?? []).filter((each) => VERBS.test(each))
    const written = typeof list === 'string' && list ? list : own.map((each) => `${each}:${each}`).join(';')
    for (const { methods, handler } of methodsIn(written)) {
      const value = controller && handler ? run.member(controller.value, handler) : (controller?.value ?? null)
      run.addRoute(result, methods, path, controller && { value, code: controller.code }, call)
    }
    return result
  }
  // `web.NewNamespace("/v1", web.NSRouter(…), web.NSNamespace("/orders", …))`
  if (/^N(?:ew|S)Namespace$/.test(name)) {
    const result = new Thing()
    const group = run.group(result, path)
    for (const { value } of given.slice(1)) {
      for (const each of itemsIn(run.force(value)))
        if (each instanceof Thing && each.router) run.routerOf(group).mount(each.router, '')
    }
    return result
  }
  const [, method] = /^(?:NS|Ctrl)?(Get|Post|Put|Patch|Delete|Head|Options|Any)$/.exec(name) ?? []
  const handler = given[1]
  if (!method || !handler) return undefined
  const result = new Thing()
  run.addRoute(result, [method === 'Any' ? 'ALL' : method.toUpperCase()], path, handler, call)
  return result
}

/** Reads "get,post:Save;delete:Remove". Without a list, the methods of the controller aren't known. */
function methodsIn(list: string): { methods: string[]; handler?: string }[] {
  if (!list) return [{ methods: ['ALL'] }]
  return list.split(';').map((each) => {
    const [methods = '', handler = ''] = each.split(':')
    return {
      methods: methods.split(',').map((method) => (method === '*' ? 'ALL' : method.trim().toUpperCase())),
      handler,
    }
  })
}
