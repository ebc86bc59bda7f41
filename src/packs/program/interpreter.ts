/*
 * Connects the parts that evaluate expressions, run statements, call functions, compute late
 * values and collect routes. Each part gets this object and reaches the others through it, so an
 * expression can lead to a call, which runs statements, which evaluate expressions again. They
 * share the frames, which hold the state of the function that is running, and the limit on
 * evaluation. Code enters through `start` or `limited`, and the result is read from `routes`.
 */
import { AddedRoutes } from './added-routes.ts'
import { Calls } from './calls.ts'
import type { ClassCode, Expression, FunctionCode, Statement, Target } from './code.ts'
import { Expressions } from './expressions.ts'
import { Frames } from './frames.ts'
import { Functions } from './functions.ts'
import type { Call, Given, Interpreter, Language } from './language.ts'
import { LazyValues } from './lazy-values.ts'
import { Limits } from './limits.ts'
import { Members } from './members.ts'
import type { Route } from './route.ts'
import { Statements } from './statements.ts'
import {
  type ClassValue,
  FunctionValue,
  type Origin,
  type PathText,
  type Router,
  type Scope,
  type Thing,
  type Value,
} from './values.ts'

/** Runs a program as far as it determines routes. */
export class RunningProgram implements Interpreter {
  readonly called = new Set<FunctionCode>()
  readonly incomplete = new Set<FunctionValue>()
  readonly closures: FunctionValue[] = []
  readonly language: Language
  /**
   * Fields are initialized in the order in which they are written, so a part must come after those
   * that it receives. `language` is only set after all of them, so no part may read it in its own
   * constructor.
   */
  readonly #frames = new Frames()
  readonly #limits = new Limits()
  readonly #values = new LazyValues((run) => this.apart(run))
  readonly #members = new Members(this)
  readonly #routes = new AddedRoutes(this, this.#frames, this.#members)
  readonly #functions = new Functions(this, this.#members, this.#frames)
  readonly #calls = new Calls(this, this.#members, this.#routes)
  readonly #expressions = new Expressions(this, this.#members, this.#calls, this.#frames)
  readonly #statements = new Statements(this, this.#members, this.#frames)

  constructor(language: Language) {
    this.language = language
  }

  get routes(): readonly Route[] {
    return this.#routes.all
  }

  /** Runs a function without a call: it starts the program, or its callers aren't known. */
  start(fn: FunctionValue): Value | undefined {
    // The result is undefined if the limit is reached, so callers can't take that for an empty
    // value.
    return this.limited(() => {
      const { code, scope, owner } = fn
      // A function without a class, or a static method, needs no instance.
      if (!owner || code.isStatic) return this.force(this.apply(fn, [], undefined))
      const self = this.force(this.instanceOf(owner))
      // Creating the instance has already applied the constructor; going on would run it a second
      // time.
      if (code.name === this.language.constructorName) return self
      // Binds the method to the instance in a new value, so `fn` itself stays without one.
      return this.force(this.apply(new FunctionValue(code, scope, self, undefined, owner), [], undefined))
    })
  }

  /** Calls the methods of values without a known type that nothing else has called. */
  callGuesses(): void {
    this.#calls.callGuesses()
  }

  evaluate(code: Expression, scope: Scope): Value {
    // Counting here covers loops and recursion alike, since both have to evaluate expressions.
    this.#limits.count()
    return this.#expressions.evaluate(code, scope)
  }

  runAll(statements: readonly Statement[], scope: Scope): boolean {
    return this.#statements.runAll(statements, scope)
  }

  bind(to: Target, value: Value, scope: Scope, declares?: boolean): void {
    this.#statements.bind(to, value, scope, declares)
  }

  declareClass(code: ClassCode, scope: Scope): Value {
    return this.#statements.declareClass(code, scope)
  }

  apart<T>(run: () => T): T {
    return this.#frames.apart(run)
  }

  limited<T>(run: () => T): T | undefined {
    // The new frame keeps what this code returns or yields out of the function that is being run.
    return this.#limits.limited(() => this.apart(run))
  }

  extendLimit(call: Pick<Call, 'file' | 'code'>): void {
    this.#limits.extend(call)
  }

  member(of: Value, name: string): Value {
    return this.#members.member(of, name)
  }

  invoke(callee: Value, given: readonly Given[], call: Call): Value {
    return this.#calls.invoke(callee, given, call)
  }

  apply(fn: FunctionValue, given: readonly Given[], call: Call | undefined): Value {
    return this.#functions.apply(fn, given, call)
  }

  instanceOf(type: ClassValue): Thing {
    // `construct` sets `latest`, so later calls get the same instance. It may still be waiting for
    // its constructor; use `force` before relying on its fields.
    return type.latest ?? this.construct(type, [], undefined)
  }

  construct(type: ClassValue, given: readonly Given[], call: Call | undefined): Thing {
    return this.#functions.construct(type, given, call)
  }

  force(value: Value): Value {
    return this.#values.force(value)
  }

  whenNeeded(values: readonly Value[], compute: () => Value): Value {
    // Computes at once unless one of `values` is still waiting; then the result is a thing that
    // runs `compute` when it is forced.
    return this.#values.whenNeeded(values, compute)
  }

  textOf(value: Value | undefined): PathText | undefined {
    return this.#values.textOf(value)
  }

  join(parts: readonly Value[], between?: Value): PathText {
    // Parts `a` and 7 with `/` between them give `a/7`. A part without a text counts as empty, and
    // a very long result is cut off.
    return this.#values.join(parts, between)
  }

  routerOf(value: Value): Router {
    return this.#routes.routerOf(value)
  }

  group(on: Value, path?: PathText): Thing {
    return this.#routes.group(on, path)
  }

  addRoute(...route: Parameters<Interpreter['addRoute']>): Route {
    return this.#routes.addRoute(...route)
  }

  assumeRoute(methods: readonly string[], path: PathText, handler: Given, call: Call): void {
    this.#routes.assumeRoute(methods, path, handler, call)
  }

  siteOf(origin: Origin | undefined, call: Call): Call {
    return this.#routes.siteOf(origin, call)
  }

  carriesRouter(value: Value): boolean {
    return this.#routes.carriesRouter(value)
  }
}
