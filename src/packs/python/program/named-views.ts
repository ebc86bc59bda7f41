import { firstFound } from '../../../../common/first-found.ts'
import { handlingFunction } from '../../program/handler.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { originOf } from '../../program/origins.ts'
import type { Route } from '../../program/route.ts'
import type { FoundRoute } from '../../program/routes.ts'
import { FunctionValue, isText, type PathText, Thing } from '../../program/values.ts'
import { argumentOf, nameOf, textFrom, valueGiven } from './arguments.ts'
import { methodsIn, type PythonRoute } from './handlers.ts'
import { familyOf } from './views.ts'

/** The views of Pyramid, which only name their routes, or have none. */
export class NamedViews {
  // By the name of the route. A name with unknown parts is a value that both calls get.
  readonly #views = new Map<PathText, Pick<Route, 'methods' | 'file' | 'code' | 'handledBy'>[]>()

  /** Pyramid: `@view_config(route_name='order', request_method='POST')` */
  add(
    run: Interpreter,
    given: readonly Given[],
    handler: Given,
    call: Call,
    site = run.siteOf(originOf(handler.value), call),
  ): void {
    const all = [
      ...given,
      // The first of two arguments with the same name counts.
      ...(handler.value instanceof FunctionValue ? defaultsFor(run, handler.value) : []),
    ]
    const methods = methodsIn(run, all) ?? ['ALL']
    if (!argumentOf(all, 'route_name')) {
      const path = pathWithoutRoute(run, all, call)
      if (path !== undefined) run.addRoute(new Thing(), methods, path, handler, call)
      return
    }
    const route = valueGiven(run, all, 'route_name')
    if (!isText(route)) return
    const handledBy = handlingFunction(handler.value)
    const view = {
      methods,
      ...site,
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

/** Returns the arguments of `@view_defaults`, which subclasses inherit. */
function defaultsFor(run: Interpreter, { scope: { declares: type } }: FunctionValue): readonly Given[] {
  return (
    firstFound(type ? familyOf(type).family : [], ({ code, scope }) => {
      const decorator = code.decorators?.find((each) => each.is === 'call' && nameOf(each) === 'view_defaults')
      return decorator?.is === 'call'
        ? decorator.given.map(({ name = '', value }) => ({ name, code: value, value: run.evaluate(value, scope) }))
        : undefined
    }) ?? []
  )
}

/** Returns the path of a view without a route: its name. Undefined if it also depends on the object that is shown. */
function pathWithoutRoute(run: Interpreter, given: readonly Given[], { code }: Call): PathText | undefined {
  const mayHaveOthers = code.is === 'call' && code.given.some(({ name }) => name === '**')
  if (mayHaveOthers || argumentOf(given, 'context for_ containment', 2)) return undefined
  return textFrom(run, argumentOf(given, 'name', 1)?.value ?? '')
}
