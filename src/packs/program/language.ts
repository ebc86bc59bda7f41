import type { ClassCode, Expression, FunctionCode, Import, Statement, Target } from './code.ts'
import type { Route } from './route.ts'
import type {
  ClassValue,
  FunctionValue,
  Library,
  List,
  Origin,
  PathText,
  Router,
  Scope,
  Thing,
  Value,
} from './values.ts'

/** An argument of a call. */
export interface Given {
  value: Value
  code: Expression
  /** Set for a keyword argument. */
  name?: string
}

/** A call, in the file that contains it. */
export interface Call {
  file: string
  code: Expression
  /** The values of its arguments, once they are known. */
  given?: readonly Given[]
}

/** The meaning of code that isn't in the repository. All functions may return undefined for an unknown result. */
export interface Language {
  /** The name of constructors, and of the object in methods without a declared one. */
  constructorName: string
  selfName: string
  builtIn(name: string): Value | undefined
  /** Returns the value of a library's constant, such as "GET" for `http.MethodGet`. */
  constant(name: string, run: Interpreter): Value | undefined
  /** Calls a function or a class of a library, or a built-in function. */
  callLibrary(run: Interpreter, callee: Library, given: readonly Given[], call: Call): Value | undefined
  /** Calls a method that isn't declared in the repository. */
  callMember(run: Interpreter, on: Value, name: string, given: readonly Given[], call: Call): Value | undefined
  /** Whether methods with this name add routes, or return routers. */
  isRouterMethod(name: string): boolean
  /** Whether to run a function even if nothing needs its result, because it may add routes. */
  mayAddRoutes(fn: FunctionValue): boolean
  /** Whether the code of a class may add routes when it is declared. Without this, any may. */
  declaresRoutes?(type: ClassValue): boolean
  /** Set if the names in a block belong to the function around it. */
  hasFunctionScopes?: true
  /** Binds the names of an import that runs. */
  import?(run: Interpreter, imported: Import, scope: Scope): void
  /** Returns a member of a value that has no fields, such as a string. */
  memberOf?(value: Value, name: string): Value | undefined
  /** Returns the items of a value that isn't a list. */
  itemsOf?(value: Value): List | undefined
  /** Returns the methods with this name of all classes that may be behind an interface. */
  implementations?(type: ClassValue | Library | undefined, name: string): readonly FunctionValue[]
  /** Returns the names of the methods that a class declares, for libraries that call them by name. */
  methodNames?(type: ClassValue): readonly string[]
  /** Converts a value to a type, in languages in which a call of the type does that. */
  convert?(type: ClassValue, value: Value): Value | undefined
  /** Whether to create an instance at once, because that may add routes. Without this, all are. */
  mayConstruct?(type: ClassValue): boolean
  /** Adds a route if the values of a call, a row or an assignment are only together in routes. */
  assumeRoute?(run: Interpreter, given: readonly Given[], call: Call): void
  /** Runs the decorators of a function or a class. */
  decorate?(run: Interpreter, value: FunctionValue | ClassValue, scope: Scope): Value
}

/** Runs the code of a program. Languages and their libraries use it for the values that they are given. */
export interface Interpreter {
  readonly language: Language
  /** The code of all functions that have been called. */
  readonly called: Set<FunctionCode>
  /** The functions that mount a router which their caller provides. */
  readonly incomplete: Set<FunctionValue>
  /** Functions in other code, which run later if nothing calls them. */
  readonly closures: FunctionValue[]

  evaluate(code: Expression, scope: Scope): Value
  /** Runs statements; returns whether they certainly end the function. */
  runAll(statements: readonly Statement[], scope: Scope): boolean
  /** Assigns a value to a name, a member or a pattern. */
  bind(to: Target, value: Value, scope: Scope, declares?: boolean): void
  /** Runs code of another module while an expression is evaluated. */
  apart<T>(run: () => T): T
  /** Runs a function or a module with a limit of its own; returns undefined if it takes too long or fails. */
  limited<T>(run: () => T): T | undefined
  /** Extends the limit for code that contributes to routes. `call` only counts once. */
  extendLimit(call: Pick<Call, 'file' | 'code'>): void

  member(of: Value, name: string): Value
  /** Calls a value of any kind. */
  invoke(callee: Value, given: readonly Given[], call: Call): Value
  /** Runs a function. Without a call, it is the start of the program, or its callers aren't known. */
  apply(fn: FunctionValue, given: readonly Given[], call: Call | undefined): Value
  /** Returns the latest instance of a class, or an unknown one that all methods share. */
  instanceOf(type: ClassValue): Thing
  construct(type: ClassValue, given: readonly Given[], call: Call | undefined): Thing
  declareClass(code: ClassCode, scope: Scope): Value

  /** Returns the value of a result that was only computed as far as needed. */
  force(value: Value): Value
  /** Computes a value from others at once, or only when it is needed if the others weren't either. */
  whenNeeded(values: readonly Value[], compute: () => Value): Value
  /** Returns a string, in which unknown parts are things. */
  textOf(value: Value | undefined): PathText | undefined
  /** Returns the parts as a single string, with `between` after each but the last. */
  join(parts: readonly Value[], between?: Value): PathText

  /** Returns the router that a value is or contains. */
  routerOf(value: Value): Router
  /** Returns a thing for a group of a router. */
  group(on: Value, path?: PathText): Thing
  /** Adds a route. A route whose handler comes from an argument belongs to the code that calls the function with it. */
  addRoute(
    on: Value,
    methods: readonly string[],
    path: PathText,
    handler: Given | undefined,
    call: Call,
    below?: Router,
  ): Route
  /** Adds a route for code that only looks like one. */
  assumeRoute(methods: readonly string[], path: PathText, handler: Given, call: Call): void
  /** Returns the code that passes a value to a call: the call itself, one around it, or the row of a table. */
  siteOf(origin: Origin | undefined, call: Call): Call
  /** Whether a value is a router or contains one, or a function that may add routes to one. */
  carriesRouter(value: Value): boolean
}
