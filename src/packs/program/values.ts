import type { ClassCode, Expression, FunctionCode } from './code.ts'

/** The values of running code. Anything that isn't known is a `Thing` without a type. */
export type Value =
  string | number | boolean | null | Text | List | Thing | FunctionValue | ClassValue | Base | ModuleValue | Library

/** The place in the code at which a value was written. `row` is the entry of a table around it. */
export interface Origin {
  file: string
  code: Expression
  row?: Expression
}

/** The call that returned a value. */
export interface Made {
  callee: Value
  given: readonly { value: Value }[]
}

/** A string with unknown parts. */
export class Text {
  readonly parts: readonly (string | Thing)[]
  constructor(parts: readonly (string | Thing)[]) {
    this.parts = parts
  }
}

// A list that is added to itself repeatedly would fill the memory.
const MOST_ITEMS = 1000

export class List {
  /** Set for the results of a function that returns several values. */
  isTuple?: true
  /** Set for the arguments of a call, whose number is certain. */
  isComplete?: true
  readonly items: Value[]
  /** The declared type of unknown items. */
  readonly type?: Value | undefined
  constructor(items: Value[], type?: Value) {
    this.items = items.length > MOST_ITEMS ? items.slice(0, MOST_ITEMS) : items
    this.type = type
  }

  /** Adds items at the end, up to a limit. */
  add(items: readonly Value[]): void {
    this.items.push(...items.slice(0, Math.max(0, MOST_ITEMS - this.items.length)))
  }
}

/** Returns the items of a list, and any other value itself. */
export const itemsIn = (value: Value): readonly Value[] => (value instanceof List ? value.items : [value])

/** An object of any kind: an instance, a dictionary, a router, or an unknown value. */
export class Thing {
  readonly fields = new Map<string, Value>()
  /** The classes and tuples that are keys of a dictionary, with the names of their fields. */
  keys?: Map<object, { key: Value; name: string }>
  router?: Router
  origin?: Origin
  /** The function that was run without a caller, if this is one of its arguments. */
  givenTo?: FunctionValue
  madeBy?: Made
  /** Set if a module imports the value, which is only loaded when it is needed. */
  isImported?: true
  /** Set for an object that is written as a whole, so it has no unknown fields. */
  isRecord?: true
  /** Set for an object that is written in a call, so other code doesn't add fields. */
  isArgument?: true
  /** Computes the value when it is needed. */
  later?: () => Value
  /** Set for a member of a value whose code isn't known: `mux.HandleFunc`. */
  memberOf?: { value: Value; name: string }
  /** As in the code: `config.basePath`. */
  readonly name: string
  #type: ClassValue | Library | undefined
  #declared: (() => Value | undefined) | undefined

  /** `type` may be a function, because a declared type may be in a file that isn't read yet. */
  constructor(name = '', type?: Value | (() => Value | undefined)) {
    this.name = name
    if (typeof type === 'function') this.#declared = type
    else this.#setType(type)
  }

  #setType(type: Value | undefined): void {
    this.#type = type instanceof ClassValue || type instanceof Library ? type : undefined
  }

  get type(): ClassValue | Library | undefined {
    const declared = this.#declared
    this.#declared = undefined
    if (declared) this.#setType(declared())
    return this.#type
  }

  set type(type: ClassValue | Library | undefined) {
    this.#declared = undefined
    this.#type = type
  }
}

const identityOf = (key: object): object => (key instanceof ClassValue ? key.code : key)

/** Sets a value in a dictionary, whose keys may be classes or tuples. */
export function setItem(on: Thing, key: Value, value: Value): void {
  const name = fieldFor(on, key) ?? `${on.fields.size}`
  if (typeof key === 'object' && key !== null) {
    on.keys ??= new Map()
    on.keys.set(identityOf(key), { key, name })
  }
  on.fields.set(name, value)
}

/** Returns the name of the field for a key of a dictionary; undefined if it has none. */
export function fieldFor({ keys }: Thing, key: Value): string | undefined {
  if (typeof key === 'string') return key
  return typeof key === 'object' && key !== null ? keys?.get(identityOf(key))?.name : undefined
}

/** Returns the keys and values of a dictionary. */
export function entriesOf({ fields, keys }: Thing): [key: Value, value: Value][] {
  const byName = new Map(Array.from(keys?.values() ?? [], ({ key, name }) => [name, key]))
  return Array.from(fields, ([name, value]) => [byName.get(name) ?? name, value])
}

/** Returns an object that is written as a whole, such as a dictionary. */
export function recordOf(entries: Iterable<readonly [key: Value, value: Value]>): Thing {
  const record = new Thing()
  record.isRecord = true
  for (const [key, value] of entries) setItem(record, key, value)
  return record
}

export class FunctionValue {
  readonly code: FunctionCode
  readonly scope: Scope
  readonly self?: Value | undefined
  readonly origin?: Origin | undefined
  readonly owner?: ClassValue | undefined
  madeBy?: Made
  constructor(code: FunctionCode, scope: Scope, self?: Value, origin?: Origin, owner?: ClassValue) {
    this.code = code
    this.scope = scope
    this.self = self
    this.origin = origin
    this.owner = owner
  }
}

/** The parts of a class that change while the program runs. */
interface ClassState {
  statics: Map<string, Value>
  latest?: Thing
  prepare?: { names(): ReadonlySet<string>; run(): void } | undefined
}

export class ClassValue {
  readonly code: ClassCode
  readonly scope: Scope
  /** `scope` is set if another file declares the method. */
  readonly method: (name: string) => { code: FunctionCode; scope?: Scope } | undefined
  readonly bases: () => readonly Value[]
  readonly origin?: Origin | undefined
  readonly #state: ClassState
  constructor(
    code: ClassCode,
    scope: Scope,
    method: (name: string) => { code: FunctionCode; scope?: Scope } | undefined,
    bases: () => readonly Value[],
    origin?: Origin,
    state: ClassState = { statics: new Map() },
  ) {
    this.code = code
    this.scope = scope
    this.method = method
    this.bases = bases
    this.origin = origin
    this.#state = state
  }

  /** Returns the same class, with the place that names it. */
  namedAt(origin: Origin): ClassValue {
    return new ClassValue(this.code, this.scope, this.method, this.bases, origin, this.#state)
  }

  /** `run` is called before the first use of one of the class's own values, which have these names. */
  prepareWith(names: () => ReadonlySet<string>, run: () => void): void {
    this.#state.prepare = { names, run }
  }

  /** Returns a value of the class itself. */
  ownValue(name: string): Value | undefined {
    const { prepare, statics } = this.#state
    return prepare && !prepare.names().has(name) ? statics.get(name) : this.statics.get(name)
  }

  /** Runs the code of the class, if it hasn't run yet. */
  declare(): void {
    const { prepare } = this.#state
    this.#state.prepare = undefined
    prepare?.run()
  }

  get statics(): Map<string, Value> {
    this.declare()
    return this.#state.statics
  }

  /** The latest instance. Code whose callers aren't known gets it, because most programs have only one. */
  get latest(): Thing | undefined {
    return this.#state.latest
  }

  set latest(thing: Thing) {
    this.#state.latest = thing
  }
}

/** An object as an instance of the classes that its own class extends: `super`. */
export class Base {
  readonly owner: ClassValue
  readonly self: Value
  constructor(owner: ClassValue, self: Value) {
    this.owner = owner
    this.self = self
  }
}

/** A module or package of the repository. */
export class ModuleValue {
  readonly name: string
  readonly member: (name: string) => Value | undefined
  readonly #names: () => readonly string[]
  constructor(name: string, member: (name: string) => Value | undefined, names: () => readonly string[] = () => []) {
    this.name = name
    this.member = member
    this.#names = names
  }

  /** The exported values, for code that goes through all of them. */
  get fields(): ReadonlyMap<string, Value> {
    return new Map(this.#names().map((name) => [name, this.member(name) ?? null]))
  }
}

/** A module of a library, or something in it: `net/http.HandleFunc`. */
export class Library {
  readonly name: string
  readonly origin?: Origin | undefined
  constructor(name: string, origin?: Origin) {
    this.name = name
    this.origin = origin
  }
}

/** The names that code can use, from the inner to the outer ones. */
export class Scope {
  readonly names = new Map<string, Value>()
  readonly file: string
  readonly outer: Scope | undefined
  /** Set for the scope of a class while it is declared. */
  declares?: ClassValue
  readonly #find: ((name: string) => Value | undefined) | undefined

  /** `find` is called for names that aren't in the scope yet. */
  constructor(file: string, outer?: Scope, find?: (name: string) => Value | undefined) {
    this.file = file
    this.outer = outer
    this.#find = find
  }

  get(name: string): Value | undefined {
    for (let scope: Scope | undefined = this; scope; scope = scope.outer) {
      const value = scope.own(name)
      if (value !== undefined) return value
    }
    return undefined
  }

  own(name: string): Value | undefined {
    const known = this.names.get(name)
    return known === undefined ? this.#find?.(name) : known
  }

  /** Changes the innermost scope that has the name. */
  set(name: string, value: Value): void {
    for (let scope: Scope | undefined = this; scope; scope = scope.outer)
      if (scope.own(name) !== undefined || !scope.outer) {
        scope.names.set(name, value)
        return
      }
  }
}

export type PathText = string | Text

const isPartlyKnown = (path: PathText) =>
  typeof path === 'string' || path.parts.some((part) => typeof part === 'string' && /\w/.test(part))

/** A router, or a group of routes in one. */
export class Router {
  readonly mounts: { readonly on: Router; path: PathText }[] = []
  /** Set if its routes only count within another router. */
  needsMount?: boolean
  /** Set if it never handles requests by itself. Without a known mount, its routes only count if no other router has them. */
  isPart?: boolean
  /** The group to which the router adds its routes. */
  inner?: Router | undefined
  readonly parent?: Router | undefined
  readonly path: PathText
  readonly thing?: Thing | undefined
  constructor(parent?: Router, path: PathText = '', thing?: Thing) {
    this.parent = parent
    this.path = path
    this.thing = thing
  }

  /** Runs code that adds its routes to a group, although it only has this router. */
  within(group: Router | undefined, run: () => void): void {
    const { inner } = this
    this.inner = group
    try {
      run()
    } finally {
      this.inner = inner
    }
  }

  mount(router: Router, path: PathText): void {
    if (router === this) return
    const same = router.mounts.filter(({ on }) => on === this)
    if (same.some((mount) => mount.path === path)) return
    // A setting may replace the path: `if (BASE) app.use(BASE, orders) else app.use("/api", orders)`
    const isKnown = isPartlyKnown(path)
    if (!isKnown && same.length > 0) return
    const replaced = isKnown ? same.find((mount) => !isPartlyKnown(mount.path)) : undefined
    if (replaced) replaced.path = path
    else router.mounts.push({ on: this, path })
  }
}

export const isText = (value: Value | undefined): value is string | Text =>
  typeof value === 'string' || value instanceof Text
