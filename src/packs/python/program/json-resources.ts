/*
 * Turns a call that hands over a resource class and its URLs into routes. The class's bases decide
 * which verbs can apply, and its own `methods` may narrow them. A handler made for the class
 * carries these verbs as a view, and one route per readable URL points to it.
 */
import { firstFound } from '../../../../common/first-found.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { ClassValue, type Thing } from '../../program/values.ts'
import { madeBy, textFrom, textsIn } from './arguments.ts'
import type { Handlers } from './handlers.ts'
import { familyOf } from './views.ts'

const METHODS: Readonly<Record<string, readonly string[]>> = {
  List: ['get', 'post'],
  Detail: ['get', 'patch', 'delete'],
  Relationship: ['get', 'post', 'patch', 'delete'],
}

/**
 * Adds the routes of a class in Flask-REST-JSONAPI: `api.route(OrderList, 'order_list', '/orders', '/users/<id>/orders')`.
 * Returns whether it is one.
 */
export function addJsonResource(
  run: Interpreter,
  handlers: Handlers,
  on: Thing,
  given: readonly Given[],
  call: Call,
): boolean {
  const [handler, , ...urls] = given.filter(({ name }) => name === undefined)
  const type = handler && urls.length > 0 ? run.force(handler.value) : undefined
  if (!handler || !(type instanceof ClassValue)) return false
  const { family, bases } = familyOf(type)
  const [, kind = ''] = /\bResource(List|Detail|Relationship)\b/.exec(bases) ?? []
  const all = METHODS[kind]
  if (!all) return false
  // The first class in the family with its own `methods` decides. An empty result means no
  // restriction: a `Detail` class with `['GET']` keeps `get`, one without `methods` keeps `get`,
  // `patch` and `delete`.
  const own = textsIn(
    run,
    firstFound(family, (each) => each.ownValue('methods')),
  )
  const value = madeBy(type.code.name)
  const allowed = all.filter((verb) => own.length === 0 || own.includes(verb.toUpperCase()))
  // The library calls these methods before its own.
  handlers.addView(value, { type, kind: allowed.map((verb) => [verb, `before_${verb}`]) })
  for (const url of urls) {
    const path = textFrom(run, url.value)
    // The methods stay undefined because the view already lists its verbs; `addRoute` then uses
    // `ALL`.
    if (path !== undefined)
      handlers.addRoute(run, run.routerOf(on), undefined, handlers.path(path, call), { ...handler, value }, call)
  }
  return true
}
