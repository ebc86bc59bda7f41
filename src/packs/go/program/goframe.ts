import type { Call, Given, Interpreter } from '../../program/language.ts'
import { ClassValue, FunctionValue, Thing } from '../../program/values.ts'

/**
 * Adds a route for each method of a controller whose request describes one: `group.Bind(user.New())` with
 * ``type SignUpReq struct { g.Meta `path:"/sign-up" method:"post"` }``.
 */
export function bindControllers(run: Interpreter, on: Thing, given: readonly Given[], call: Call): Thing {
  for (const { value, code } of given) {
    const controller = run.force(value)
    const type = controller instanceof Thing ? controller.type : undefined
    if (!(type instanceof ClassValue)) continue
    for (const name of run.language.methodNames?.(type) ?? []) {
      const method = run.member(controller, name)
      const request = method instanceof FunctionValue ? method.code.parameters[1]?.type : undefined
      const described = request && run.force(run.evaluate(request, (method as FunctionValue).scope))
      const tag = (described instanceof ClassValue && described.code.tags?.get('Meta')) || ''
      const [, path] = /\bpath:"([^"]*)"/.exec(tag) ?? []
      const [, methods = 'all'] = /\bmethod:"([^"]*)"/.exec(tag) ?? []
      if (path !== undefined)
        run.addRoute(on, methods.toUpperCase().split(/\s*,\s*/), path, { value: method, code }, call)
    }
  }
  return on
}
