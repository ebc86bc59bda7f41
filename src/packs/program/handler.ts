import { FunctionValue, Library, type Scope, Thing, type Value } from './values.ts'

const MOST_LEVELS = 6

/**
 * Returns the function behind a handler, also if middleware is around it, or if another function returns it. Undefined
 * for a closure that is written where the route is added.
 */
export function handlingFunction(value: Value, levels = MOST_LEVELS): FunctionValue | undefined {
  if (levels === 0 || !(value instanceof FunctionValue || value instanceof Thing)) return undefined
  const { madeBy } = value
  if (madeBy) {
    for (const { value: given } of madeBy.given) {
      // Middleware around a closure
      if (given instanceof FunctionValue && !given.code.name && !given.madeBy) return undefined
      const found = given !== value && mayHandle(given) ? handlingFunction(given, levels - 1) : undefined
      if (found) return found
    }
    if (madeBy.callee instanceof FunctionValue && madeBy.callee.code.name) return madeBy.callee
  }
  return value instanceof FunctionValue && value.code.name ? value : undefined
}

/** Whether an argument may be a handler, and not a service that the handler uses. */
const mayHandle = (value: Value): boolean =>
  !(value instanceof Thing) || !value.type || (value.type instanceof Library && /Handler\w*$/.test(value.type.name))

const NAMES_HANDLER = /handler$|controller$|action$|callback$|^(?:fn|cb|func)$/i

/** Returns the handler that a closure calls: `(req, res) => routeHandler(req, res).catch(fail)`. */
export function handlerIn(value: Value): Value | undefined {
  if (!(value instanceof FunctionValue) || value.code.name) return undefined
  for (let scope: Scope | undefined = value.scope; scope?.outer; scope = scope.outer)
    for (const [name, each] of scope.names)
      if (NAMES_HANDLER.test(name) && (each instanceof FunctionValue || (each instanceof Thing && !each.router)))
        return each
  return undefined
}
