import type { Call, Given, Interpreter } from '../../program/language.ts'
import { List, Thing, type Value } from '../../program/values.ts'
import { pathOf } from './router-methods.ts'

/** Calls a function of Beego that adds routes or returns a group of them; returns undefined for others. */
export function callBeego(run: Interpreter, name: string, given: readonly Given[], call: Call): Value | undefined {
  const path = pathOf(run, given[0]?.value ?? null)
  if (path === undefined) return undefined
  // `web.Router("/orders", &controllers.Orders{}, "get:List;post:Create")`
  if (/^(?:NS)?Router$/.test(name)) {
    const result = new Thing()
    const controller = given[1]
    const list = run.textOf(given[2]?.value ?? '')
    for (const { methods, handler } of methodsIn(typeof list === 'string' ? list : '')) {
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
      const inner = run.force(value)
      for (const each of inner instanceof List ? inner.items : [inner])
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

/** Reads "get,post:Save;delete:Remove". Without a list, the controller has a method for each HTTP method. */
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
