/*
 * Looks up, sets and indexes members of interpreter values. `member` forces a value and asks
 * `known`, which picks a lookup by the kind of value; if nothing is found, `#unknownMember` makes
 * a named placeholder. Class lookups go through `inherited`, which calls itself for bases and
 * returns to `known` for embedded structs. Placeholders are stored in the fields of their value,
 * so reading changes state that later lookups and `set` have to respect.
 */
import type { Expression, FunctionCode } from './code.ts'
import type { Interpreter } from './language.ts'
import {
  Base,
  ClassValue,
  FunctionValue,
  fieldFor,
  Library,
  List,
  ModuleValue,
  type Scope,
  Thing,
  type Value,
} from './values.ts'

/** Finds the members of values: fields, methods and items. */
export class Members {
  /** The members of functions. */
  readonly #objects = new WeakMap<Scope, Map<FunctionCode, Thing>>()
  readonly #run: Interpreter

  constructor(run: Interpreter) {
    this.#run = run
  }

  member(of: Value, name: string): Value {
    // Naming a member must not force a value that is still to be computed. If the declared class
    // has the method, it is bound to the unforced value at once.
    if (of instanceof Thing && of.later) {
      // The declared type is enough for a method.
      const method = of.type instanceof ClassValue ? of.type.method(name) : undefined
      // A property has to run to give its value, so it takes the deferred path below instead.
      if (method && !method.code.isProperty)
        return new FunctionValue(
          method.code,
          method.scope ?? (of.type as ClassValue).scope,
          of,
          undefined,
          of.type as ClassValue,
        )
      const result = new Thing(of.name ? `${of.name}.${name}` : name)
      result.later = () => this.member(this.#run.force(of), name)
      return result
    }
    const value = this.#run.force(of)
    const known = this.known(value, name)
    // Only undefined means that nothing was found: null, false and '' are values and are returned
    // as they are.
    return known === undefined ? this.#unknownMember(value, name) : known
  }

  #unknownMember(on: Value, name: string): Value {
    // With a `Base`, the placeholder describes `self` but isn't stored there. `known` reads fields
    // before methods, so a stored one would hide the method that `self` has under that name.
    const value = on instanceof Base ? on.self : on
    const unknown = new Thing(value instanceof Thing && value.name ? `${value.name}.${name}` : name)
    unknown.memberOf = { value, name }
    if (value instanceof Thing) {
      const declared = value.type instanceof ClassValue ? this.declaredType(value.type, name) : undefined
      // A field declared with the class of its owner is left out, so that the `next` of a node
      // doesn't become the latest node, which may be the node itself.
      if (declared instanceof ClassValue && declared.latest && declared !== value.type) {
        value.fields.set(name, declared.latest)
        return declared.latest
      }
      // A router without a prefix is complete, and so are options in a call, but a setting may be read from a file.
      if (declared instanceof Library && declared.name === 'string' && (value.isArgument || holdsRouter(value)))
        return ''
      // `Order{Id: 1}` has no items.
      if (declared instanceof List && value.isRecord) return null
      if (declared instanceof ClassValue || declared instanceof Library) unknown.type = declared
      // A member of an argument depends on the same callers as the argument, so a path built from
      // it still leads to the function to run with a caller.
      if (value.givenTo) unknown.givenTo = value.givenTo
      // Storing it lets a second read of `config.path` return the same object.
      if (value === on) value.fields.set(name, unknown)
    } else if (value instanceof FunctionValue) this.objectOf(value).fields.set(name, unknown)
    return unknown
  }

  typeOf(code: Expression | undefined, scope: Scope): (() => Value) | undefined {
    // Nothing is evaluated until the returned function is called.
    return code && (() => this.#run.apart(() => this.#run.force(this.#run.evaluate(code, scope))))
  }

  declaredType(type: ClassValue, name: string): Value | undefined {
    const declared = type.code.fields.get(name)
    // The type is evaluated in the scope of the class, because the code that reads the field may
    // not know its name.
    return declared && this.#run.evaluate(declared, type.scope)
  }

  /** Sets a field, which may be that of an embedded struct. */
  set(on: Thing, name: string, value: Value): void {
    const { type, fields } = on
    // A field that the struct declares itself takes precedence, so embedded structs are then not
    // searched.
    const embedded = type instanceof ClassValue && !type.code.fields.has(name) ? (type.code.embedded ?? []) : []
    for (const each of embedded) {
      // The embedded value may not exist yet. The placeholder made here is stored in `on`, so the
      // field set on it below can be found again.
      const inner = this.#run.force(fields.get(each) ?? this.#unknownMember(on, each))
      if (inner instanceof Thing && inner.type instanceof ClassValue && inner.type.code.fields.has(name)) {
        // The field may have been read before it was set.
        fields.delete(name)
        inner.fields.set(name, value)
        return
      }
    }
    fields.set(name, value)
  }

  /**
   * Returns undefined if the member isn't known. Modules and libraries don't get that far: they
   * answer with a named placeholder or a longer library name, such as `http.Get` for `Get` of
   * `http`.
   */
  known(value: Value, name: string): Value | undefined {
    if (value instanceof Thing) {
      const own = value.fields.get(name)
      if (own !== undefined) return own
      const inherited = value.type instanceof ClassValue ? this.inherited(value.type, name, value) : undefined
      return inherited === undefined ? this.#run.language.memberOf?.(value, name) : inherited
    }
    if (value instanceof ModuleValue) {
      const own = value.member(name)
      return own === undefined ? new Thing(`${value.name}.${name}`) : own
    }
    if (value instanceof Library)
      return this.#run.language.constant(`${value.name}.${name}`, this.#run) ?? new Library(`${value.name}.${name}`)
    // Reads `#objects` directly, because `objectOf` would create an object for each function that
    // is merely looked at.
    if (value instanceof FunctionValue)
      return (
        this.#objects.get(value.scope)?.get(value.code)?.fields.get(name) ?? this.#run.language.memberOf?.(value, name)
      )
    if (value instanceof Base) return this.ofBases(value, name)
    if (name === 'length' && (value instanceof List || typeof value === 'string'))
      return value instanceof List ? value.items.length : value.length
    const shared = value instanceof ClassValue ? value.ownValue(name) : undefined
    const own = value instanceof ClassValue && shared === undefined ? this.inherited(value, name, value) : shared
    return own === undefined ? this.#run.language.memberOf?.(value, name) : own
  }

  /**
   * The search starts at the bases of `owner`, not at the class of `self`; otherwise a method that
   * calls the one it overrides would find itself again. What is found stays bound to `self`.
   */
  ofBases({ owner, self }: Base, name: string): Value | undefined {
    for (const base of owner.bases()) {
      const found = base instanceof ClassValue ? this.inherited(base, name, self) : undefined
      if (found !== undefined) return found
    }
    return undefined
  }

  /**
   * `levels` ends the search if classes inherit from each other in a circle. With 8, a class eight
   * steps up is still searched, but its bases aren't.
   */
  inherited(type: ClassValue, name: string, self: Value, levels = 8): Value | undefined {
    const found = type.method(name)
    if (found) {
      const { code, scope = type.scope } = found
      const method = new FunctionValue(code, scope, self, undefined, type)
      // Reading a property is its call. Without this mark, it could be started again later as a
      // function without a caller.
      if (code.isProperty) this.#run.called.add(code)
      return code.isProperty ? this.#run.apply(method, [], undefined) : method
    }
    const shared = type.ownValue(name)
    if (shared !== undefined) return shared
    // A struct has the members of its embedded fields.
    for (const embedded of (self instanceof Thing && type.code.embedded) || []) {
      const { fields } = self as Thing
      const inner = this.#run.force(fields.get(embedded) ?? this.#unknownMember(self, embedded))
      // Going through `known` binds a method to the embedded value, not to the outer one, and also
      // reaches structs embedded further down.
      const found = inner instanceof Thing ? this.known(inner, name) : undefined
      if (found !== undefined) return found
    }
    if (levels > 0 && !type.code.embedded)
      for (const base of type.bases()) {
        const found = base instanceof ClassValue ? this.inherited(base, name, self, levels - 1) : undefined
        if (found !== undefined) return found
      }
    return undefined
  }

  item(of: Value, key: Value): Value {
    if (of instanceof Thing && of.later) return this.#run.whenNeeded([of], () => this.item(this.#run.force(of), key))
    const value = this.#run.force(of)
    const at = this.#run.force(key)
    if (value instanceof List) {
      // Negative keys count from the end: -1 gives the last item. A key out of range gives an
      // unknown value, and so does an item that is null.
      if (typeof at === 'number') return value.items.at(at) ?? new Thing()
      // With an unknown key, a single item must be the one meant. Otherwise just the type of the
      // items is kept.
      return value.items.length === 1 ? value.items[0]! : new Thing('', value.type)
    }
    // `Repository[Order]` is a type, and `register[Order]` a function.
    const isGeneric = value instanceof ClassValue || value instanceof Library || value instanceof FunctionValue
    if (isGeneric && typeof at !== 'string') return value
    const name = value instanceof Thing ? fieldFor(value, at) : at
    // An unknown key keeps the name of the container, so `paths[i]` is still called `paths`.
    return typeof name === 'string' ? this.member(value, name) : new Thing(value instanceof Thing ? value.name : '')
  }

  /** Returns the object with the members of a function. */
  objectOf({ code, scope }: FunctionValue): Thing {
    // The same function may be wrapped in a new `FunctionValue` at each read, so members are kept
    // by scope and code. Closures of the same code in different scopes stay apart.
    const objects = this.#objects.get(scope) ?? new Map<FunctionCode, Thing>()
    this.#objects.set(scope, objects)
    const object = objects.get(code) ?? new Thing(code.name)
    objects.set(code, object)
    return object
  }
}

const holdsRouter = ({ fields }: Thing): boolean =>
  [...fields.values()].some((field) => field instanceof Thing && !!field.router)
