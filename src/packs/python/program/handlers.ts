import type { Expression } from '../../program/code.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { originOf } from '../../program/origins.ts'
import type { Route } from '../../program/route.ts'
import { ClassValue, FunctionValue, type PathText, type Router, Text, Thing, type Value } from '../../program/values.ts'
import { converted, textsIn, valueGiven } from './arguments.ts'
import { templatePath } from './paths.ts'
import type { Settings } from './settings.ts'
import { familyOf, typeOf, type View } from './views.ts'

/** Set by the libraries that add a route. */
export interface PythonRoute {
  /** The class that handles it. */
  by?: View
  /** Set in Pyramid, where the views that handle a route are elsewhere. */
  name?: PathText
}

/** `settings.API_PREFIX`, `app.config.API_PREFIX`, `settings.api_path` */
const SETTING =
  /(?:^|[sS]ettings|config|CONFIG|environ)\.?[A-Z][A-Z\d]*_[A-Z\d_]+$|(?:[sS]ettings|config)\.\w*(?:path|prefix|root|ur[il]|v\d+_str|[A-Z]+)$/i

/** Adds routes with their handlers. */
export class Handlers {
  /** The decorators that run. */
  readonly decorating = new Set<Expression>()
  readonly #views = new WeakMap<Thing, View>()
  readonly #settingNamed: Settings['find']

  /** `settingNamed` finds the value of a setting for the code in a file. */
  constructor(settingNamed: Settings['find']) {
    this.#settingNamed = settingNamed
  }

  /** Remembers the class of a handler: `Orders.as_view()`. */
  addView(handler: Thing, view: View): void {
    this.#views.set(handler, view)
  }

  isView(handler: Thing): boolean {
    return this.#views.has(handler)
  }

  addRoute(
    run: Interpreter,
    router: Router,
    methods: readonly string[] | undefined,
    path: PathText,
    handler: Given,
    call: Call,
  ): void {
    const value = run.force(handler.value)
    const named = this.namedIn(run, handler.value)
    const site = named ? run.siteOf(originOf(named), call) : call
    const on = new Thing()
    on.router = router
    const view = this.viewOf(run, value) ?? this.viewOf(run, handler.value)
    const by =
      view && methods && view.kind === 'itself' && !methods.includes('ALL') ? { ...view, allowed: methods } : view
    addTo(run.addRoute(on, methods ?? [by ? 'ALL' : 'GET'], path, { ...handler, value: named ?? value }, site), { by })
  }

  /** Returns the function or class that the program names as a handler, also if other functions change it. */
  namedIn(run: Interpreter, value: Value, levels = 5): FunctionValue | ClassValue | undefined {
    if (value instanceof ClassValue) return value
    if (!(value instanceof Thing || value instanceof FunctionValue)) return undefined
    const view = value instanceof Thing ? this.#views.get(value) : undefined
    if (view) return view.type
    for (const { value: given } of levels > 0 ? (value.madeBy?.given ?? []) : []) {
      const found = this.namedIn(run, given, levels - 1)
      if (found) return found
    }
    const found = run.force(value)
    if (found !== value) return this.namedIn(run, found, levels)
    return value instanceof FunctionValue ? (this.#decoratedIn(value) ?? value) : undefined
  }

  /** Returns the function that a decorator gets, if its handler is a closure that calls this function. */
  #decoratedIn({ scope }: FunctionValue): FunctionValue | ClassValue | undefined {
    for (const value of this.decorating.size > 0 ? scope.names.values() : [])
      if ((value instanceof FunctionValue || value instanceof ClassValue) && value.origin)
        if (this.decorating.has(value.origin.code)) return value
    return undefined
  }

  /** Returns the class that handles a route, also if a function is around it: `login_required(Orders.as_view())`. */
  viewOf(run: Interpreter, value: Value, isInside = false, levels = 5): View | undefined {
    if (value instanceof Thing) {
      const known = this.#views.get(value)
      if (known) return known
      for (const { value: given } of levels > 0 && value.madeBy && !(value.type instanceof ClassValue)
        ? value.madeBy.given
        : []) {
        const found = this.viewOf(run, run.force(given), true, levels - 1)
        if (found) return found
      }
    }
    const type = isInside ? undefined : typeOf(value)
    return type && { type, kind: 'itself' }
  }

  /** Converts a path, after replacing settings by their values: `f'{settings.API_PREFIX}/orders/<id>'` */
  path(text: PathText, { file }: Pick<Call, 'file'>, convert = templatePath): PathText {
    if (typeof text === 'string') return convert(text)
    const parts = text.parts.flatMap((part): readonly (string | Thing)[] => {
      // The name of a function says nothing about its result.
      if (typeof part !== 'string' && part.type) return [new Thing()]
      const name = typeof part === 'string' || !SETTING.test(part.name) ? undefined : part.name.replace(/.*\./, '')
      const found = name === undefined ? undefined : this.#settingNamed(name, file)
      return typeof found === 'string' ? [found] : found instanceof Text ? found.parts : [part]
    })
    return converted(new Text(parts), convert)
  }
}

export const VERB = /^(?:get|post|put|patch|delete|head|options|trace)$/

/** Returns the HTTP methods that a call allows; undefined if it lists none. */
export function methodsIn(run: Interpreter, given: readonly Given[]): string[] | undefined {
  const value = valueGiven(
    run,
    given,
    'methods method http_method allowed_methods request_method request_methods require_methods',
  )
  if (value === undefined || value === null) return undefined
  const found = textsIn(run, value).flatMap((text) => text.toUpperCase().match(/\w+/g) ?? [])
  return found.length > 0 ? found : ['ALL']
}

/** Whether a class has methods that are named after HTTP methods. */
export function handlesRequests(type: ClassValue): boolean {
  const { family, bases } = familyOf(type)
  return (
    /(?:View|Resource|Handler|Endpoint)\b/.test(bases) ||
    family.some(({ code }) => code.methods.some(({ name }) => VERB.test(name)))
  )
}

/** Adds what the libraries know about a route. */
export function addTo(route: Route, { by, name }: { by?: View | undefined; name?: PathText } = {}): void {
  Object.assign(route, by && { by }, name !== undefined && { name })
}
