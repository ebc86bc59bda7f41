/*
 * Turns registrations of view sets into routes at paths below their router. `register` adds the
 * routes and remembers the class for each textual prefix of a router. `nestedPath` looks that
 * class up to name the row parameter, so the parent has to be registered first, or the name ends
 * in `pk`. The result of `register` carries the paths so far, which a chained registration
 * continues.
 */
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { ClassValue, Library, List, type PathText, type Router, Thing } from '../../program/values.ts'
import { argumentOf, nameOf, textFrom, textsIn, valueGiven } from './arguments.ts'
import { addTo, type Handlers } from './handlers.ts'
import { patternPath } from './paths.ts'
import { familyOf, lookupOf, typeOf } from './views.ts'

/** Registers view sets on the routers of Django REST framework. */
export class ViewSetRouters {
  readonly #handlers: Handlers
  /** The view sets of each router, by path. */
  readonly #viewSets = new WeakMap<Router, Map<string, ClassValue>>()
  /** The paths that a registration continues: `router.register('orders', Orders).register('items', Items)` */
  readonly #continued = new WeakMap<Thing, { on: Thing; paths: readonly PathText[] }>()

  constructor(handlers: Handlers) {
    this.#handlers = handlers
  }

  /** Django REST framework: `router.register('orders', OrderViewSet)` */
  register(run: Interpreter, on: Thing, given: readonly Given[], call: Call): Thing | undefined {
    const own = textFrom(run, argumentOf(given, 'prefix', 0)?.value)
    const handler = argumentOf(given, 'viewset', 1)
    const type = handler && typeOf(run.force(handler.value))
    // Compares with `undefined` because an empty prefix is still a valid one.
    if (own === undefined || !handler) return undefined
    const { on: router, paths } = this.#continued.get(on) ?? { on, paths: [] }
    // Other objects have such a method, too: `watchdog.register('orders', self.orders)`
    const isRouter = /[rR]outer$/.test(router.type instanceof Library ? router.type.name : router.name)
    // Under any other name, an object only counts if the class is known, and either `router` is
    // set or a base has `View` in its name.
    if (!isRouter && !(type && (router.router || /View/.test(familyOf(type).bases)))) return undefined
    const lookups = textsIn(run, argumentOf(given, 'parents_query_lookups')?.value)
    // Pairs paths and lookups by position: `items` below `orders` with the lookups `['order']`
    // gets `/:parent_lookup_order/` in between, or `/:parent_lookup_pk/` without lookups.
    const above = paths.flatMap((path, index) => [path, `/:parent_lookup_${lookups[index] ?? 'pk'}/`])
    const path = this.#handlers.path(own, call, patternPath)
    const add = (at: PathText, value: Given, viewSet: ClassValue | undefined, code: Call) => {
      const named = { ...value, value: this.#handlers.namedIn(run, value.value) ?? value.value }
      // A router class of the application can define other paths than the usual ones, so the
      // handler has to know it.
      const own = router.type instanceof ClassValue ? { router: router.type } : {}
      addTo(
        run.addRoute(router, ['ALL'], at, named, code),
        viewSet && { by: { type: viewSet, kind: 'on router', ...own } },
      )
    }
    add(run.join([...above, path]), handler, type, call)
    const to = run.routerOf(router)
    const viewSets = this.#viewSets.get(to) ?? new Map<string, ClassValue>()
    this.#viewSets.set(to, viewSets)
    // A later registration with the same prefix replaces the class.
    if (type && typeof own === 'string') viewSets.set(own, type)
    const nested = valueGiven(run, given, 'nested', 2)
    for (const each of nested instanceof List ? nested.items : []) {
      const inner = each instanceof Thing ? (each.madeBy?.given as readonly Given[] | undefined) : undefined
      const below = inner && textFrom(run, argumentOf(inner, 'prefix', 0)?.value)
      const view = inner && argumentOf(inner, 'viewset', 1)
      if (below === undefined || !view || !each || !(each instanceof Thing)) continue
      // Uses the name as written in the call: `OrderViewSet` becomes `order`, and the parameter
      // `:order_pk`.
      const row = nameOf(handler.code)
        .replace(/View(?:[Ss]et)?$/, '')
        .toLowerCase()
      const code = each.origin ? { file: each.origin.file, code: each.origin.code } : call
      add(run.join([path, `/:${row}_pk/`, below]), view, typeOf(run.force(view.value)), code)
    }
    const result = new Thing()
    // Stores the first router instead of `on`, so that a third registration in the chain still
    // finds it, with both paths above.
    this.#continued.set(result, { on: router, paths: [...paths, path] })
    return result
  }

  /** `items = NestedSimpleRouter(router, 'orders', lookup='order')` */
  nestedPath(run: Interpreter, given: readonly Given[], call: Call): PathText {
    const parent = valueGiven(run, given, 'parent_router', 0)
    const prefix = textFrom(run, argumentOf(given, 'parent_prefix', 1)?.value) ?? ''
    const lookup = valueGiven(run, given, 'lookup', 2)
    const router = parent instanceof Thing ? run.routerOf(parent) : undefined
    const type = router && typeof prefix === 'string' ? this.#viewSets.get(router)?.get(prefix) : undefined
    // With the lookup `order` and a class whose `lookup_field` is `slug`, this is `:order_slug`.
    const row = `:${typeof lookup === 'string' ? lookup : 'nested'}_${type ? lookupOf(run, type) : 'pk'}`
    return run.join([router?.path ?? '', '/', this.#handlers.path(prefix, call, patternPath), '/', row])
  }
}
