/*
 * Computes the value of an expression by its kind, usually by evaluating its parts through the
 * interpreter first. Results may be Things that are still postponed, and they are forced only
 * where a decision or a list's items depend on them. Values get the place in the code where they
 * are named, along with the list item or record entry around it, which is kept as `row` in the
 * current frame. Code that changes the frame's `row` or `yielded` has to restore it, since the
 * surrounding code continues with the same frame.
 */
import type { Calls } from './calls.ts'
import type { Expression } from './code.ts'
import type { Frames } from './frames.ts'
import type { Interpreter } from './language.ts'
import type { Members } from './members.ts'
import { asDefault, bestOf, operate, truth } from './operations.ts'
import { withOrigin } from './origins.ts'
import {
  ClassValue,
  FunctionValue,
  itemsIn,
  List,
  ModuleValue,
  type Origin,
  recordOf,
  Scope,
  setItem,
  Thing,
  type Value,
} from './values.ts'

/** Evaluates expressions. */
export class Expressions {
  readonly #run: Interpreter
  readonly #members: Members
  readonly #calls: Calls
  readonly #frames: Frames

  constructor(run: Interpreter, members: Members, calls: Calls, frames: Frames) {
    this.#run = run
    this.#members = members
    this.#calls = calls
    this.#frames = frames
  }

  evaluate(code: Expression, scope: Scope): Value {
    switch (code.is) {
      case 'constant':
        return code.value
      case 'joined': {
        const parts = code.parts.map((part) => this.#run.evaluate(part, scope))
        // Whether this is a text or a list shows only once the parts are forced, so that waits.
        // One list is enough to make the sum a list: `[a] + b` has two items if `b` isn't a list.
        return this.#run.whenNeeded(parts, () =>
          parts.some((part) => this.#run.force(part) instanceof List)
            ? this.#concatenated(parts)
            : this.#run.join(parts),
        )
      }
      case 'name':
        return this.#at(this.#named(code.name, scope), code, scope)
      case 'member':
        return this.#at(this.#run.member(this.#run.evaluate(code.of, scope), code.name), code, scope)
      case 'item':
        return this.#at(
          this.#members.item(this.#run.evaluate(code.of, scope), this.#run.evaluate(code.key, scope)),
          code,
          scope,
        )
      case 'call':
        return this.#at(this.#calls.callExpression(code, scope), code, scope)
      case 'list':
        return this.#list(code, scope)
      case 'record':
        return this.#record(code, scope)
      case 'spread':
        return this.#run.evaluate(code.of, scope)
      case 'function': {
        const made = new FunctionValue(code.code, scope, undefined, this.#origin(code, scope))
        this.#run.closures.push(made)
        return made
      }
      case 'class':
        return this.#run.declareClass(code.code, scope)
      case 'generated':
        return this.#generated(code, scope)
      case 'choice':
        return this.#choice(code, scope)
      case 'assigned': {
        const value = this.#run.evaluate(code.value, scope)
        this.#run.bind(code.target, value, scope, this.#run.language.hasFunctionScopes)
        return value
      }
      case 'operation':
        return this.#operation(code, scope)
      case 'other': {
        // The parts are evaluated only for their effects, such as calls that add routes. The
        // result is unknown.
        for (const part of code.parts) this.#run.evaluate(part, scope)
        return this.#at(new Thing(), code, scope)
      }
    }
  }

  #concatenated(parts: readonly Value[]): List {
    const all = parts.map((part) => this.#run.force(part))
    return new List(all.flatMap((part) => (part instanceof List ? part.items : [part])))
  }

  #generated({ body, isRecord }: Expression & { is: 'generated' }, scope: Scope): Value {
    const frame = this.#frames.current
    // The function around may be collecting its own values. They are set aside here and put back
    // below, or the items of this expression would end up in that function's result.
    const { yielded } = frame
    frame.yielded = []
    this.#run.runAll(body, new Scope(scope.file, scope))
    const items = frame.yielded
    frame.yielded = yielded
    if (!isRecord) return new List(items)
    return recordOf(
      items.map((item) => {
        // An item is a pair such as `["/orders", list]`. A missing key or value becomes null.
        const [key = null, value = null] = itemsIn(item)
        return [this.#run.force(key), value]
      }),
    )
  }

  #origin(code: Expression, { file }: Scope): Origin {
    const { row } = this.#frames.current
    return { file, code, ...(row && { row }) }
  }

  /** Remembers where the code names a value for the first time. */
  #at(value: Value, code: Expression, scope: Scope): Value {
    if (value instanceof Thing && value.isImported) {
      // An import may be named in many places, so a new Thing carries the origin of this one. The
      // import is resolved only when that Thing is forced.
      const named = new Thing(value.name)
      const origin = this.#origin(code, scope)
      named.origin = origin
      named.later = () => withOrigin(this.#run.force(value), () => origin)
      return named
    }
    return withOrigin(value, () => this.#origin(code, scope))
  }

  #named(name: string, scope: Scope): Value {
    const own = scope.get(name)
    // Only undefined means that the scope lacks the name. A variable that is null stays null and
    // doesn't fall back to a built-in.
    const found = own === undefined ? this.#run.language.builtIn(name) : own
    if (found !== undefined) return found
    const unknown = new Thing(name)
    // Stored so that the next use of the name finds the same Thing, with whatever was set on it.
    scope.set(name, unknown)
    return unknown
  }

  #list({ items, type, isTuple }: Expression & { is: 'list' }, scope: Scope): List {
    const frame = this.#frames.current
    const { row } = frame
    const values = items.flatMap((item) => {
      // Origins inside the item refer to it as their row. The results of a function aren't rows,
      // so a tuple keeps the outer one.
      if (!isTuple) frame.row = item
      const value = this.#run.evaluate(item, scope)
      return item.is === 'spread' ? itemsIn(this.#run.force(value)) : [value]
    })
    frame.row = row
    const list = new List(values, type && this.#run.force(this.#run.evaluate(type, scope)))
    if (isTuple) list.isTuple = true
    return list
  }

  /** `itemType` is that of the list around the record. */
  #record(code: Expression & { is: 'record' }, scope: Scope, itemType?: Value): Thing {
    const { entries, type } = code
    // The record's own type takes precedence over that of the list around it.
    const found = type ? this.#run.force(this.#run.evaluate(type, scope)) : itemType
    const thing = new Thing(found instanceof ClassValue ? found.code.name : '', found)
    thing.isRecord = true
    thing.origin = this.#origin(code, scope)
    if (found instanceof ClassValue) found.latest = thing
    const names = found instanceof ClassValue ? [...found.code.fields.keys()] : []
    // `type Orders []Order`
    const [list] = found instanceof ClassValue && names.length === 0 ? found.bases() : []
    const frame = this.#frames.current
    const { row } = frame
    for (const [index, entry] of entries.entries()) {
      const { key, value } = entry
      // Within a list item or an outer record, that row stays. Otherwise the entry becomes the
      // row, as an empty expression that only has its offsets.
      frame.row = row ?? { is: 'other', parts: [], from: entry.from, to: entry.to }
      const field =
        list instanceof List && value.is === 'record'
          ? this.#record(value, scope, list.type)
          : this.#run.evaluate(value, scope)
      if (value.is === 'spread') {
        const spread = this.#run.force(field)
        // The spread value may have fields that aren't known, so the result no longer counts as a
        // complete record.
        if (spread instanceof Thing && !spread.isRecord) delete thing.isRecord
        if (spread instanceof Thing || spread instanceof ModuleValue)
          for (const [name, each] of spread.fields) thing.fields.set(name, each)
        continue
      }
      // Without a key, the position selects the declared field: with the fields `Method` and
      // `Handler`, the entry at index 1 sets `Handler`. Past the last declared field, the index
      // itself is the name.
      if (key) setItem(thing, this.#run.force(this.#run.evaluate(key, scope)), field)
      else thing.fields.set(names[index] ?? `${index}`, field)
    }
    frame.row = row
    this.#assumeRoutes(thing, code, scope)
    return thing
  }

  #assumeRoutes({ fields }: Thing, record: Expression & { is: 'record' }, { file }: Scope): void {
    const { assumeRoute } = this.#run.language
    if (!assumeRoute) return
    // A spread can add more fields than there are entries. The whole record then serves as the
    // code of the surplus ones.
    const codeAt = (index: number) => record.entries[index]?.value ?? record
    const given = Array.from(fields.values(), (value, index) => ({ value, code: codeAt(index) }))
    // A record with a type may be one route as a whole, while each key and value of an untyped one
    // may be a route.
    if (record.type) {
      assumeRoute(this.#run, given, { file, code: record })
      return
    }
    // `map[string]http.HandlerFunc{"/orders": list}`
    for (const [index, key] of [...fields.keys()].entries()) {
      const code = codeAt(index)
      assumeRoute(this.#run, [{ value: key, code }, given[index]!], { file, code })
    }
  }

  #choice({ test, options }: Expression & { is: 'choice' }, scope: Scope): Value {
    const decision =
      test?.is === 'operation' ? this.#operation(test, scope, true) : test && this.#run.evaluate(test, scope)
    const isTrue = decision === undefined ? undefined : truth(decision)
    // Only the chosen option is evaluated, so calls in the other one have no effect. If the test
    // can't be decided, all options are evaluated and the best value is picked when needed.
    if (isTrue !== undefined) return this.#run.evaluate(options[isTrue ? 0 : 1]!, scope)
    if (!test) return this.#firstOf(options, scope, [])
    const values = options.map((option) => this.#run.evaluate(option, scope))
    return this.#run.whenNeeded(values, () => bestOf(values.map((value) => this.#run.force(value))) ?? null)
  }

  /** Returns the first value that isn't empty. */
  #firstOf([option, ...others]: readonly Expression[], scope: Scope, before: readonly Value[]): Value {
    if (!option) return bestOf(before) ?? null
    const found = this.#run.evaluate(option, scope)
    // The next option is evaluated only once this one turns out to be empty or undecided.
    return this.#run.whenNeeded([found], () => {
      const value = this.#run.force(found)
      // A router counts even if its truth is unknown. After an undecided value, as in
      // `process.env.PORT || 3000`, the value found is marked as a default.
      if (truth(value) || (value instanceof Thing && value.router))
        return before.some((each) => truth(each) === undefined) ? asDefault(value) : value
      return this.#firstOf(others, scope, [...before, value])
    })
  }

  /** `isNeeded` is set if the result decides a value. Otherwise it may only decide whether code runs, and all code does. */
  #operation({ operator, parts }: Expression & { is: 'operation' }, scope: Scope, isNeeded = false): Value {
    const values = parts.map((part) => this.#run.evaluate(part, scope))
    // Forcing may run postponed calls, so operands are left as they are unless the result matters.
    // `in` needs the actual items.
    const [left = null, right = null] =
      isNeeded || operator === 'in' ? values.map((value) => this.#run.force(value)) : values
    if (operator === '-') return typeof left === 'number' && typeof right === 'number' ? left - right : new Thing()
    const result = operate(operator, left, right)
    // Only undefined means undecided. A result of false is kept.
    return result === undefined ? new Thing() : result
  }
}
