/*
 * Works out what a call in the translated code results in. The receiver and the arguments are
 * evaluated first, and then a known function, a class, a library or the language's own rules give
 * the result. A call that may add routes runs at once. Others may become a Thing whose `later`
 * callback runs when the value is forced. Calls that pass a router to a value without a type also
 * wait in a queue, which callGuesses empties, so that must run after the code that fills it.
 */
import { memberName } from '../shared/member-name.ts'
import { type AddedRoutes, isMethod } from './added-routes.ts'
import type { Expression, FunctionCode } from './code.ts'
import type { Call, Given, Interpreter } from './language.ts'
import type { Members } from './members.ts'
import { Base, ClassValue, FunctionValue, isText, Library, List, type Scope, Thing, type Value } from './values.ts'

/** Methods with the same name may call each other. */
const MOST_GUESSES = 20

/** Decides what a call means, and whether to run it at once or when something needs its result. */
export class Calls {
  /**
   * Filled by #callMember and emptied by callGuesses. The delay lets `run.called` show first which
   * methods are certain to be called.
   */
  readonly #unknownCalls: (() => void)[] = []
  /** How often each method was called because it may be behind an interface. */
  readonly #guesses = new Map<FunctionCode, number>()
  readonly #run: Interpreter
  readonly #members: Members
  /**
   * Its `added` is compared before and after a call to tell whether the call added a route.
   */
  readonly #routes: AddedRoutes

  constructor(run: Interpreter, members: Members, routes: AddedRoutes) {
    this.#run = run
    this.#members = members
    this.#routes = routes
  }

  callExpression(code: Expression & { is: 'call' }, scope: Scope): Value {
    const { callee, given } = code
    const call: Call = { file: scope.file, code }
    if (callee.is === 'member') {
      let receiver = this.#run.evaluate(callee.of, scope)
      // Code that hasn't run yet sets the router.
      if (receiver === null && callee.of.is === 'member' && this.#run.language.isRouterMethod(callee.name)) {
        // Binding the new Thing to the member lets later calls on that member find the same router
        // instead of null.
        receiver = new Thing(callee.of.name)
        this.#run.bind(callee.of, receiver, scope)
      }
      const values = this.#given(given, scope)
      call.given = values
      // Such calls may add routes, so they can't wait until something uses their result.
      const isNeeded =
        this.#run.language.isRouterMethod(callee.name) ||
        values.some(({ value }) => isMethod(value) || this.#run.carriesRouter(value))
      // Forcing the receiver would run its own postponed call now. The new call waits along with
      // it instead: in `a().b().c()`, forcing the last value first forces the one before it, so
      // the chain still runs from left to right.
      if (receiver instanceof Thing && receiver.later && !isNeeded) {
        const result = new Thing(callee.name)
        result.later = () => this.#callOn(this.#run.force(receiver), callee.name, values, call)
        return result
      }
      return this.#callOn(this.#run.force(receiver), callee.name, values, call)
    }
    const fn = this.#run.evaluate(callee, scope)
    call.given = this.#given(given, scope)
    return this.invoke(fn, call.given, call)
  }

  #callOn(on: Value, name: string, values: readonly Given[], call: Call): Value {
    const [self, ...others] = values
    // `Application.__init__(self, handlers)` in a class that extends it
    if (self && name === this.#run.language.constructorName && (on instanceof ClassValue || on instanceof Library)) {
      // The class on the left only tells where to look for the constructor, while `self` is the
      // object to fill. It is dropped from the arguments: `Base.__init__(self, 1)` passes only 1.
      // If no function is found, the language handles the call on the object itself.
      const method = on instanceof ClassValue ? this.#members.inherited(on, name, self.value) : undefined
      return method instanceof FunctionValue
        ? this.#run.apply(method, others, call)
        : this.#callMember(this.#run.force(self.value), name, others, call)
    }
    const method = this.#members.known(on, name)
    if (method === undefined) {
      const made = this.#callMember(on, name, values, call)
      // The receiver counts as a source of the result, so following `madeBy` from `a.b(c)` leads
      // to both `c` and `a`.
      const given = [...values, { value: on }]
      // A method that returns its receiver must not list that object as made from itself.
      if (made instanceof Thing && made !== on && !made.router) {
        made.madeBy ??= { callee: new Thing(name), given }
        // `route.Path()` depends on the callers, too.
        if (on instanceof Thing && on.givenTo) made.givenTo ??= on.givenTo
      }
      return made
    }
    const before = this.#routes.added
    const result = this.invoke(method, values, call)
    // An application's own router may only collect routes.
    const isOwnRouter =
      this.#routes.added === before &&
      values.length > 0 &&
      this.#run.language.isRouterMethod(name) &&
      result instanceof Thing &&
      (result === on || !this.#run.carriesRouter(result)) &&
      !isText(this.#run.force(result))
    // The language gets the call if the method found added no route and returned its receiver, or
    // a Thing that carries no router and isn't text. If the language has no answer, the method's
    // own result stands.
    return (isOwnRouter && this.#run.language.callMember(this.#run, on, name, values, call)) || result
  }

  /**
   * Keeps the order of the arguments and flattens spreads: `f(a, ...[b, c])` passes three values.
   * Only spread values are forced, because their items must be known to pass them one by one.
   */
  #given(given: (Expression & { is: 'call' })['given'], scope: Scope): Given[] {
    return given.flatMap(({ value: code, name }): Given[] => {
      const value = this.#run.evaluate(code, scope)
      if (code.is === 'record' && value instanceof Thing) value.isArgument = true
      const spread = code.is === 'spread' ? this.#run.force(value) : undefined
      if (spread instanceof List) return spread.items.map((each) => ({ value: each, code }))
      // Fields of a spread record become named arguments. If they aren't known, the argument is
      // dropped, so nothing is passed under the name `**`.
      if (name === '**')
        return spread instanceof Thing
          ? Array.from(spread.fields, ([key, each]) => ({ value: each, code, name: key }))
          : []
      // A spread of something other than a list stays a single argument.
      return [{ value, code, ...(name !== undefined && { name }) }]
    })
  }

  #callMember(on: Value, name: string, given: readonly Given[], call: Call): Value {
    const type = on instanceof Thing ? on.type : undefined
    const isOwn = type instanceof ClassValue && !!type.code.isInterface
    const isGivenRouter = given.some(({ value }) => this.#run.carriesRouter(value))
    // Without a type, any method with this name may be meant, so it must at least get a router.
    if (!type && isGivenRouter) this.#unknownCalls.push(() => this.#callAll(undefined, name, given, call, true))
    // An interface of the program has no code to run, so its implementations are called instead.
    // If there are none, or all are skipped, the language decides below.
    const results = isOwn ? this.#callAll(type, name, given, call, isGivenRouter) : []
    if (results.length > 0) return this.#combined(results)
    const receiver = on instanceof Base ? on.self : on
    return this.#run.language.callMember(this.#run, receiver, name, given, call) ?? new Thing()
  }

  /** Returns the result of several methods, of which each may be meant: `for _, route := range controller.Routes()` */
  #combined(results: readonly Value[]): Value {
    // A router matters more than any other result. Otherwise lists are joined, so `[a, b]` and
    // `[c]` give `[a, b, c]`, and without lists the first result counts. The caller makes sure
    // that there is at least one.
    const router = results.find((result) => result instanceof Thing && result.router)
    if (router !== undefined || results.length === 1) return router ?? results[0]!
    const lists = results.flatMap((result) => this.#listOf(result) ?? [])
    return lists.length > 0 ? new List(lists.flatMap(({ items }) => items)) : results[0]!
  }

  #listOf(value: Value): List | undefined {
    const found = value instanceof Thing && value.isRecord ? this.#run.language.itemsOf?.(value) : value
    return found instanceof List ? found : undefined
  }

  /** Calls the methods that may be behind an interface. */
  #callAll(
    type: ClassValue | undefined,
    name: string,
    given: readonly Given[],
    call: Call,
    isGivenRouter: boolean,
  ): Value[] {
    const all = this.#run.language.implementations?.(type, name) ?? []
    return all.flatMap((method) => {
      const count = this.#guesses.get(method.code) ?? 0
      if (count === MOST_GUESSES || !(isGivenRouter || this.#run.language.mayAddRoutes(method))) return []
      // Another call is certain to mean the method.
      if (!type && this.#run.called.has(method.code) && count === 0) return []
      // Counted before the call, so that a nested call of the same method sees it and recursion
      // ends at the limit.
      this.#guesses.set(method.code, count + 1)
      return [this.invoke(method, given, call)]
    })
  }

  /**
   * The queue is emptied before its first call runs, so calls queued meanwhile wait for the next
   * time instead of prolonging this loop.
   */
  callGuesses(): void {
    for (const callAll of this.#unknownCalls.splice(0)) this.#run.limited(callAll)
  }

  invoke(callee: Value, given: readonly Given[], call: Call): Value {
    if (callee instanceof Thing && callee.later && !given.some(({ value }) => this.#run.carriesRouter(value))) {
      // The type is a function as well: asking for it forces the callee, but doesn't run the call.
      // It is the declared result of a function, or else the callee itself.
      const result = new Thing(callee.name, () => {
        const fn = this.#run.force(callee)
        return fn instanceof FunctionValue ? this.#members.typeOf(fn.code.result, fn.scope)?.() : fn
      })
      result.later = () => this.invoke(this.#run.force(callee), given, call)
      result.madeBy = { callee, given }
      return result
    }
    const fn = this.#run.force(callee)
    const before = this.#routes.added
    const result = this.#invoke(fn, given, call)
    // Only calls with at least three arguments that added no route by themselves are offered as a
    // possible route.
    if (this.#routes.added === before && given.length > 2) this.#run.language.assumeRoute?.(this.#run, given, call)
    // A function that returns one of its arguments, like a decorator that hands back its handler,
    // didn't make that value.
    const isGiven = given.some(({ value }) => value === result)
    if (!isGiven && (result instanceof Thing || result instanceof FunctionValue))
      result.madeBy ??= { callee: fn, given }
    return result
  }

  #invoke(fn: Value, given: readonly Given[], call: Call): Value {
    if (fn instanceof FunctionValue)
      return call.code.is === 'call' && call.code.isNew
        ? this.#constructBy(fn, given, call)
        : this.#applyIfNeeded(fn, given, call)
    if (fn instanceof ClassValue) {
      const converted = given.length === 1 ? this.#run.language.convert?.(fn, given[0]!.value) : undefined
      return converted ?? this.#run.construct(fn, given, call)
    }
    // A call of the parent's constructor fills the existing object, so its result is ignored and
    // the object is returned.
    if (fn instanceof Base) {
      const create = this.#members.ofBases(fn, this.#run.language.constructorName)
      if (create instanceof FunctionValue) this.#run.apply(create, given, call)
      else this.#run.language.callMember(this.#run, fn.self, this.#run.language.constructorName, given, call)
      return fn.self
    }
    if (fn instanceof Library)
      return this.#run.language.callLibrary(this.#run, fn, given, call) ?? new Thing(memberName(fn.name), fn)
    // A member that was read first and called later is treated like a direct call on its object.
    if (fn instanceof Thing && fn.memberOf) return this.#callMember(fn.memberOf.value, fn.memberOf.name, given, call)
    if (fn instanceof Thing) {
      const own = this.#run.language.callMember(this.#run, fn, '', given, call)
      if (own !== undefined) return own
    }
    return new Thing()
  }

  /** `new Orders()` for a function, with the methods of its prototype. */
  #constructBy(fn: FunctionValue, given: readonly Given[], call: Call): Value {
    const self = new Thing(fn.code.name)
    const prototype = this.#members.objectOf(fn).fields.get('prototype')
    for (const [name, value] of prototype instanceof Thing ? prototype.fields : [])
      self.fields.set(name, value instanceof FunctionValue ? new FunctionValue(value.code, value.scope, self) : value)
    // The function and the prototype's methods are bound to this new object, because each object
    // needs its own `self`.
    const result = this.#applyIfNeeded(new FunctionValue(fn.code, fn.scope, self), given, call)
    // As in JavaScript, a returned object replaces the new one, but here only if it has a router
    // or fields.
    return result instanceof Thing && !result.later && (result.router || result.fields.size > 0) ? result : self
  }

  /** Runs a function at once if it may add routes, and otherwise when its result is used. */
  #applyIfNeeded(fn: FunctionValue, given: readonly Given[], call: Call): Value {
    const { language } = this.#run
    const isNeeded =
      language.mayAddRoutes(fn) ||
      // `super().__init__(name)` returns nothing, but changes the object.
      (language.constructorName !== '' && fn.code.name === language.constructorName) ||
      given.some(({ value }) => this.#run.carriesRouter(value)) ||
      (fn.self !== undefined && (this.#run.carriesRouter(fn.self) || this.#preparesRoutes(fn)))
    if (isNeeded) return this.#run.apply(fn, given, call)
    const result = new Thing(fn.code.name, this.#members.typeOf(fn.code.result, fn.scope))
    result.later = () => {
      const value = this.#run.apply(fn, given, call)
      // An unknown value without a type, router, fields or pending call tells less than the
      // placeholder, which has the function's name and perhaps its declared type.
      const isKnown = !(value instanceof Thing) || value.type || value.router || value.later || value.fields.size > 0
      return isKnown ? value : result
    }
    return result
  }

  /** Whether a method may set fields that other methods of the class need to add routes. */
  #preparesRoutes({ code, owner, self }: FunctionValue): boolean {
    return !!owner && self instanceof Thing && !this.#run.called.has(code) && !!this.#run.language.mayConstruct?.(owner)
  }
}
