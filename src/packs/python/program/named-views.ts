import { handlingFunction } from '../../program/handler.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { originOf } from '../../program/origins.ts'
import type { Route } from '../../program/route.ts'
import type { FoundRoute } from '../../program/routes.ts'
import { FunctionValue } from '../../program/values.ts'
import { nameOf, valueGiven } from './arguments.ts'
import { methodsIn, type PythonRoute } from './handlers.ts'

/** The views of Pyramid, which only name their routes. */
export class NamedViews {
  // By the name of the route.
  readonly #views = new Map<string, Pick<Route, 'methods' | 'file' | 'code' | 'handledBy'>[]>()

  /** Pyramid: `@view_config(route_name='order', request_method='POST')` */
  add(run: Interpreter, given: readonly Given[], handler: Given, call: Call): void {
    const type = handler.value instanceof FunctionValue ? handler.value.scope.declares : undefined
    const decorator = type?.code.decorators?.find((each) => each.is === 'call' && nameOf(each) === 'view_defaults')
    const defaults = decorator?.is === 'call' ? decorator.given : []
    const all = [
      ...given,
      // The first of two arguments with the same name counts.
      ...defaults.map(
        ({ name = '', value }): Given => ({ name, code: value, value: run.evaluate(value, type!.scope) }),
      ),
    ]
    const route = valueGiven(run, all, 'route_name')
    if (typeof route !== 'string') return
    const handledBy = handlingFunction(handler.value)
    const view = {
      methods: methodsIn(run, all) ?? ['ALL'],
      ...run.siteOf(originOf(handler.value), call),
      ...(handledBy && { handledBy }),
    }
    this.#views.set(route, [...(this.#views.get(route) ?? []), view])
  }

  /** Returns a route for each view that handles it. */
  routesOf(route: FoundRoute & PythonRoute): FoundRoute[] {
    if (route.name === undefined) return [route]
    const views = this.#views.get(route.name) ?? []
    return views.flatMap((view) => view.methods.map((root) => ({ ...route, ...view, root })))
  }
}
