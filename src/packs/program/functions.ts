/*
 * Runs the body of a function with its arguments bound in a new scope, and creates objects from
 * classes. Construction sets the initial fields, then applies the constructor if one is found, or
 * else fills the fields from the arguments; it may be put off until the object is needed. Calls
 * that nest too deeply end with an empty thing instead of running. Parameters without a value get
 * a placeholder or a known instance of their declared type, so code can run even if its callers
 * aren't known.
 */
import type { Expression, FunctionCode } from './code.ts'
import type { Frames } from './frames.ts'
import type { Call, Given, Interpreter } from './language.ts'
import type { Members } from './members.ts'
import { bestOf } from './operations.ts'
import { Base, ClassValue, FunctionValue, List, recordOf, Scope, Thing, type Value } from './values.ts'

const MOST_DEPTH = 60
/** A function calls itself to go through a tree, or for a group of routes in another one. */
const MOST_RECURSION = 8

/** Runs functions and constructors. */
export class Functions {
  /**
   * Counts the running calls by code and not by function value, so closures made from the same
   * code share one count.
   */
  readonly #active = new Map<FunctionCode, number>()
  readonly #run: Interpreter
  readonly #members: Members
  readonly #frames: Frames

  constructor(run: Interpreter, members: Members, frames: Frames) {
    this.#run = run
    this.#members = members
    this.#frames = frames
  }

  construct(type: ClassValue, given: readonly Given[], call: Call | undefined): Thing {
    const thing = new Thing(type.code.name, type)
    // Set before any code of the class runs, so that code which asks for an instance meanwhile
    // gets this one instead of creating another.
    type.latest = thing
    // The row has to be read now: if `create` runs later, another frame is current.
    const { row } = this.#frames.current
    if (call) thing.origin = { file: call.file, code: call.code, ...(row && { row }) }
    const create = () => {
      this.#initialize(type, thing)
      const method = this.#members.inherited(type, this.#run.language.constructorName, thing)
      if (method instanceof FunctionValue) this.#run.apply(method, given, call)
      else this.#fill(thing, type, given, call)
      return thing
    }
    const { mayConstruct } = this.#run.language
    if (!mayConstruct || mayConstruct(type) || given.some(({ value }) => this.#run.carriesRouter(value)))
      return create()
    // `create` returns this same thing, so code that already holds it sees the fields once the
    // value is forced.
    thing.later = create
    return thing
  }

  /** Sets the fields of an object whose class has no constructor here. */
  #fill(thing: Thing, type: ClassValue, given: readonly Given[], call: Call | undefined): void {
    const fields = [...type.code.fields.keys()]
    // Arguments without a name take the field at their own index: for fields `path` and `handler`,
    // a second argument sets `handler`. Those beyond the last field are dropped.
    for (const [index, { name = fields[index], value }] of given.entries())
      if (name !== undefined) thing.fields.set(name, value)
    if (call) this.#run.language.callMember(this.#run, thing, this.#run.language.constructorName, given, call)
  }

  /**
   * Bases go first, so a field that a class sets again replaces the inherited one. `levels` ends
   * the walk if classes extend each other in a circle.
   */
  #initialize(type: ClassValue, thing: Thing, levels = 8): void {
    for (const base of levels > 0 ? type.bases() : [])
      if (base instanceof ClassValue) this.#initialize(base, thing, levels - 1)
    const scope = new Scope(type.scope.file, type.scope)
    scope.names.set(this.#run.language.selfName, thing)
    for (const { name, value } of type.code.initial ?? []) thing.fields.set(name, this.#run.evaluate(value, scope))
  }

  apply(fn: FunctionValue, given: readonly Given[], call: Call | undefined): Value {
    const { code } = fn
    const active = this.#active.get(code) ?? 0
    // With eight calls of this code running, the ninth returns an empty thing, which ends endless
    // recursion.
    if (active >= MOST_RECURSION || this.#frames.calls.length >= MOST_DEPTH) return new Thing()
    // A call by the function itself isn't a caller.
    if (call && active === 0) this.#run.called.add(code)
    const scope = new Scope(fn.scope.file, fn.scope)
    const self = code.self ?? (fn.self === undefined ? undefined : this.#run.language.selfName)
    if (self) scope.names.set(self, fn.self ?? new Thing(self))
    if (fn.owner && fn.self !== undefined) scope.names.set('super', new Base(fn.owner, fn.self))
    this.#bindParameters(fn, given, scope, call)
    this.#active.set(code, active + 1)
    try {
      const result = this.#frames.within(call, () => {
        this.#run.runAll(code.body(), scope)
        // These must be read before `within` returns, because it then puts back the frame of the
        // caller.
        const { yielded, returned } = this.#frames.current
        return yielded.length > 0 ? new List(yielded) : bestOf(returned)
      })
      // Without any result, the declared result type still tells which members the value has.
      return result === undefined ? new Thing('', this.#members.typeOf(code.result, fn.scope)) : result
    } finally {
      // Restores the count even if the body throws; otherwise later calls would be taken for
      // recursion.
      this.#active.set(code, active)
    }
  }

  /**
   * A named argument doesn't use up a position: for parameters `a` and `b`, the arguments `5, a=1`
   * give `a` 1 and `b` 5. A rest parameter takes what is left from the current position.
   */
  #bindParameters(fn: FunctionValue, given: readonly Given[], scope: Scope, call: Call | undefined): void {
    const byPosition = given.filter(({ name }) => name === undefined)
    const named = new Map(given.flatMap(({ name, value }) => (name === undefined ? [] : [[name, value] as const])))
    let position = 0
    for (const { to, type, otherwise, isRest, isNamedRest } of fn.code.parameters) {
      const name = to.is === 'name' ? to.name : ''
      let value: Value | undefined
      if (isRest) value = this.#rest(fn, byPosition.slice(position), type, call)
      else if (isNamedRest) value = recordOf(named)
      else value = named.has(name) ? named.get(name) : byPosition[position++]?.value
      // Leaves only arguments that no earlier parameter took for a parameter that collects the
      // named ones.
      named.delete(name)
      // Earlier parameters are already bound in `scope`, so a default can refer to them.
      if (value === undefined && otherwise) value = this.#run.evaluate(otherwise, scope)
      if (value === undefined) value = this.#unknown(fn, name, type)
      this.#run.bind(to, value, scope, true)
    }
  }

  #rest(fn: FunctionValue, given: readonly Given[], type: Expression | undefined, call: Call | undefined): List {
    // If no caller gives any, only the type of the items is known.
    const declared = given.length === 0 && type ? this.#run.force(this.#run.evaluate(type, fn.scope)) : undefined
    const list = new List(
      given.map(({ value }) => value),
      declared,
    )
    // A spread may stand for any number of items, so the list only counts as complete without one.
    if (call?.code.is === 'call' && !call.code.given.some(({ value }) => value.is === 'spread')) list.isComplete = true
    return list
  }

  /** Returns an argument that no caller gives: an instance of its declared type, if that is known. */
  #unknown(fn: FunctionValue, name: string, type: Expression | undefined): Thing {
    const found = type && this.#run.evaluate(type, fn.scope)
    // A class without any instance may be in a file that isn't read yet.
    const declared = found instanceof Thing && found.later ? undefined : found
    const known = declared instanceof ClassValue && !declared.code.isInterface && this.#knownInstance(declared)
    if (known) return known
    const unknown = new Thing(name, declared ?? this.#members.typeOf(type, fn.scope))
    // Records whose argument this is, as its real value depends on the callers.
    unknown.givenTo = fn
    return unknown
  }

  /** Returns the latest instance of a class; creates one if the class may add routes. */
  #knownInstance(type: ClassValue): Thing | undefined {
    // Without an instance, this returns undefined unless the language says that the class declares
    // routes.
    if (type.latest || !this.#run.language.declaresRoutes?.(type)) return type.latest
    const { from } = type.code
    // There is no real call, so the origin of the instance is an empty range at the start of the
    // class.
    return this.#run.construct(type, [], { file: type.scope.file, code: { is: 'other', parts: [], from, to: from } })
  }
}
