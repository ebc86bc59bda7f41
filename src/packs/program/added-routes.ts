import type { Expression } from './code.ts'
import type { Frames } from './frames.ts'
import { handlerIn, handlingFunction } from './handler.ts'
import type { Call, Given, Interpreter } from './language.ts'
import type { Members } from './members.ts'
import { argumentWith, contains, givenFunction, originOf } from './origins.ts'
import type { Route } from './route.ts'
import { ClassValue, FunctionValue, List, type Origin, type PathText, Router, Thing, type Value } from './values.ts'

/** The limits of the search for routers in a value. */
const MOST_LEVELS = 3
const MOST_VALUES = 1000

/** The routes that the program has added so far, and the routers behind its values. */
export class AddedRoutes {
  readonly all: Route[] = []
  /** The number of routes that aren't only assumed. */
  added = 0
  readonly #run: Interpreter
  readonly #frames: Frames
  readonly #members: Members

  constructor(run: Interpreter, frames: Frames, members: Members) {
    this.#run = run
    this.#frames = frames
    this.#members = members
  }

  routerOf(value: Value): Router {
    const thing = this.#run.force(value)
    if (!(thing instanceof Thing)) return new Router()
    thing.router ??= this.#embeddedRouter(thing) ?? new Router(undefined, '', thing)
    return thing.router
  }

  #embeddedRouter({ type, fields }: Thing): Router | undefined {
    const embedded = type instanceof ClassValue ? (type.code.embedded ?? []) : []
    for (const name of embedded) {
      const inner = this.#run.force(fields.get(name) ?? null)
      if (inner instanceof Thing && (inner.router || inner.type instanceof ClassValue))
        return inner.router ?? this.#embeddedRouter(inner)
    }
    return undefined
  }

  group(on: Value, path: PathText = ''): Thing {
    const thing = new Thing(on instanceof Thing ? on.name : '', on instanceof Thing ? on.type : undefined)
    const router = this.routerOf(on)
    thing.router = path === '' ? router : new Router(router.inner ?? router, path, thing)
    if (thing.type instanceof ClassValue)
      for (const name of thing.type.code.embedded ?? []) {
        const inner = new Thing(name, this.#run.force(this.#members.declaredType(thing.type, name) ?? null))
        inner.router = thing.router
        thing.fields.set(name, inner)
      }
    return thing
  }

  addRoute(
    on: Value,
    methods: readonly string[],
    path: PathText,
    handler: Given | undefined,
    call: Call,
    below?: Router,
  ): Route {
    const router = this.routerOf(on)
    const to = router.inner ?? router
    const wrapped = handler && this.#isGiven(path) ? handlerIn(handler.value) : undefined
    const value = wrapped ?? handler?.value ?? null
    const origin = givenFunction(value, call) ?? originOf(value)
    // A handler may be in an object with others: `get('/orders', handlers.list)`.
    const place = origin && writesPath(call.code, path) ? { file: origin.file, code: origin.code } : origin
    const site = this.siteOf(place, call)
    const { file, code, given = [] } = site === call ? this.#callWith(path, call) : site
    const handledBy = handler && handlingFunction(value)
    // A wrapper may be given the method, and compare it with that of the request.
    const own =
      code !== call.code && methods[0] === 'ALL' ? given.flatMap(({ value }) => (isMethod(value) ? value : [])) : []
    const route: Route = {
      router: to,
      methods: own.length > 0 ? own : [...methods],
      path,
      file,
      code,
      addedBy: call.code,
      ...(handler && { handler: argumentWith(code, origin) ?? handler.code }),
      ...(handledBy && { handledBy }),
      ...(handler && { answeredBy: handler.value }),
      ...(below && { below }),
    }
    this.added++
    this.#run.extendLimit({ file, code })
    if (handler?.value instanceof FunctionValue) this.#run.called.add(handler.value.code)
    this.all.push(route)
    return route
  }

  /** Returns the call that gives a path and a handler to a function, which may pass them on until one adds the route. */
  #callWith(path: PathText, call: Call): Call {
    const isPath = (value: Value) =>
      value === path ||
      (typeof value === 'string' &&
        /^\/./.test(value) &&
        typeof path === 'string' &&
        withoutNames(path).endsWith(withoutNames(value)))
    let site = call
    for (const outer of this.#frames.calls.toReversed()) {
      // A function that contains the call adds routes to a group: `r.Route("/orders", func(r chi.Router) { … })`.
      const mayHandle = (value: Value) =>
        value instanceof FunctionValue
          ? value.scope.file !== site.file || !contains(value.code, site.code)
          : value instanceof Thing && !value.router
      const values = (outer.given ?? []).map(({ value }) => value)
      if (!values.some(isPath) || !values.some(mayHandle)) break
      site = outer
    }
    return site
  }

  /** Whether the running function gets a path from its caller. */
  #isGiven(path: PathText): boolean {
    return path !== '' && !!this.#frames.calls.at(-1)?.given?.some(({ value }) => value === path)
  }

  assumeRoute(methods: readonly string[], path: PathText, handler: Given, call: Call): void {
    const before = this.added
    this.addRoute(new Thing(), methods, path, handler, call).isAssumed = true
    this.added = before
  }

  siteOf(origin: Origin | undefined, call: Call): Call {
    if (!origin || (origin.file === call.file && contains(call.code, origin.code))) return call
    const outer = this.#frames.calls.findLast(({ file, code }) => file === origin.file && contains(code, origin.code))
    // The handler may be a variable next to the call: `r.Route("/orders", func(r) { list := …; r.Get("/", list) })`.
    if (outer?.file === call.file && contains(outer.code, call.code)) return call
    if (outer) return outer
    return origin.row ? { file: origin.file, code: origin.row } : call
  }

  carriesRouter(given: Value): boolean {
    let values: readonly Value[] = [given]
    let count = 0
    for (let level = 0; level <= MOST_LEVELS; level++) {
      const inner: Value[] = []
      for (const value of values) {
        if (++count > MOST_VALUES) return false
        if (value instanceof FunctionValue && this.#run.language.mayAddRoutes(value)) return true
        if (value instanceof List) for (const item of value.items) inner.push(item)
        else if (value instanceof Thing) {
          if (value.router) return true
          for (const field of value.fields.values()) if (field instanceof Thing) inner.push(field)
        }
      }
      values = inner
    }
    return false
  }
}

/** Returns a path without the names of its parameters, which libraries write differently, and without a slash at its end. */
const withoutNames = (path: string): string => path.replace(/(?<=\/)[:<{*][^/]*/g, '*').replace(/(?<=.)\/$/, '')

/** Whether a call contains the path itself: `get('/orders', list)`, `route('/orders').get(list)` */
function writesPath(code: Expression, path: PathText): boolean {
  if (code.is !== 'call') return false
  if (path !== '') return code.given.some(({ value }) => value.is === 'constant' && value.value === path)
  const outer = code.callee.is === 'member' ? code.callee.of : code
  return outer.is === 'call' && outer.given.some(({ value }) => value.is === 'constant' && /^\//.test(`${value.value}`))
}

export const isMethod = (value: Value): value is string =>
  typeof value === 'string' && /^(?:GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS)$/.test(value)
