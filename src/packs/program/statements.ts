/*
 * Executes the statements of a parsed program over values that may be partly unknown, to find out
 * what the code binds, returns and registers. Control enters through `runAll`, which first makes
 * functions visible and then takes the statements in order; nested blocks go back through the
 * interpreter. Results collect in the current frame, while the boolean that comes back only says
 * whether to stop. Assignments, loop variables and destructuring all end in `bind`. Values with
 * `later` are left alone where possible, so they are computed only when something needs them.
 */
import { once } from '../../../common/once.ts'
import { isMethod } from './added-routes.ts'
import type { ClassCode, Expression, FunctionCode, Statement, Target } from './code.ts'
import { namesDeclaredBy } from './declared-names.ts'
import type { Frames } from './frames.ts'
import type { Interpreter } from './language.ts'
import type { Members } from './members.ts'
import { truth } from './operations.ts'
import {
  ClassValue,
  entriesOf,
  FunctionValue,
  itemsIn,
  List,
  ModuleValue,
  Scope,
  setItem,
  Text,
  Thing,
  type Value,
} from './values.ts'

/**
 * Limit for one loop. A `List` can hold 1000 items, and of those only the first 500 run the body.
 */
const MOST_ITEMS = 500

/** Runs statements. Unknown conditions run all branches, and unknown loops run once. */
export class Statements {
  readonly #run: Interpreter
  readonly #members: Members
  /**
   * The current frame holds what statements share during a call: `returned`, `yielded`, `row` and
   * `isUncertain`.
   */
  readonly #frames: Frames

  constructor(run: Interpreter, members: Members, frames: Frames) {
    this.#run = run
    this.#members = members
    this.#frames = frames
  }

  /**
   * Returns true once a `return` is reached, which also ends the enclosing blocks and known
   * branches. Loops and unknown branches report false, so the code after them still runs.
   */
  runAll(statements: readonly Statement[], scope: Scope): boolean {
    // Functions can be used before their declaration.
    for (const statement of statements)
      if (statement.is === 'function') scope.names.set(statement.code.name, this.#declared(statement.code, scope))
    for (const statement of statements) if (this.#runOne(statement, scope)) return true
    return false
  }

  #declared(code: FunctionCode, scope: Scope): Value {
    const made = new FunctionValue(code, scope)
    this.#run.closures.push(made)
    return made
  }

  #runOne(statement: Statement, scope: Scope): boolean {
    switch (statement.is) {
      case 'run':
        this.#runExpression(statement.value, scope)
        return false
      case 'assign': {
        const { to, value, declares, type } = statement
        // The declared type is only evaluated if there is no value, as in a declaration without an
        // initializer.
        const declared = () => type && this.#run.force(this.#run.evaluate(type, scope))
        const found = value ? this.#run.evaluate(value, scope) : new Thing(to.is === 'name' ? to.name : '', declared())
        this.#assign(to, found, scope, declares)
        return false
      }
      case 'return':
        // Values are collected rather than replaced, because code after an unknown branch goes on
        // and may return again.
        if (statement.value) this.#frames.current.returned.push(this.#run.evaluate(statement.value, scope))
        return true
      case 'yield': {
        const value = this.#run.evaluate(statement.value, scope)
        // A spread yields its items one by one; any other value counts as a single item, even if
        // it is a list.
        const items = statement.value.is === 'spread' ? itemsIn(this.#run.force(value)) : [value]
        this.#frames.current.yielded.push(...items)
        return false
      }
      case 'branches': {
        const { test, blocks } = statement
        const isTrue = test && truth(this.#run.evaluate(test, scope))
        // The first block is for true and the second for false. Without a second block, a false
        // condition runs nothing.
        if (isTrue !== undefined) return this.#run.runAll(blocks[isTrue ? 0 : 1] ?? [], this.#blockScope(scope))
        const frame = this.#frames.current
        // The earlier state is kept because branches nest: after an unknown branch inside another
        // one, the rest of the outer branch is still uncertain.
        const { isUncertain } = frame
        frame.isUncertain = true
        for (const block of blocks) this.#run.runAll(block, this.#blockScope(scope))
        frame.isUncertain = isUncertain
        return false
      }
      case 'loop':
        this.#loop(statement, scope)
        return false
      case 'block':
        return this.#run.runAll(statement.body, this.#blockScope(scope))
      case 'function': {
        const { code } = statement
        // The plain function was already set before the statements ran. Its decorated value
        // replaces it only here, since a decorator may use names that earlier statements set.
        if (code.decorators?.length && this.#run.language.decorate) {
          const fn = new FunctionValue(code, scope)
          scope.names.set(code.name, this.#run.language.decorate(this.#run, fn, scope))
        }
        return false
      }
      case 'class':
        scope.names.set(statement.code.name, this.#run.declareClass(statement.code, scope))
        return false
      case 'import':
        this.#run.language.import?.(this.#run, statement, scope)
        return false
      case 'export':
      // The condition for an error may not be known.
      case 'fail':
        return false
    }
  }

  /** Runs an expression without using its result. A call may only register classes or routes: `register(Orders)`, `registerAll()` */
  #runExpression(code: Expression, scope: Scope): void {
    const frame = this.#frames.current
    const { row } = frame
    // `??=` keeps the outermost call as the row while calls inside it are evaluated. The old row
    // is restored afterwards, so the next statement starts without this one.
    if (code.is === 'call') frame.row ??= code
    const result = this.#run.evaluate(code, scope)
    frame.row = row
    // Only a call that was put off has both `later` and `madeBy`. It is forced if its name
    // suggests an effect, if it has no arguments, or if an argument is a method or class;
    // otherwise it stays uncomputed.
    const given = result instanceof Thing && result.later ? result.madeBy?.given : undefined
    const mayRegister = ({ value }: { value: Value }) => itemsIn(value).some(isMethod) || this.#isClass(value)
    if (given && (isForEffect(code) || given.length === 0 || given.some(mayRegister))) this.#run.force(result)
  }

  /** An import is only read if it has the name of a class. */
  #isClass(value: Value): boolean {
    // The last part of the name must start with a capital and contain a small letter:
    // `shop.Orders` is forced, but `shop.orders` and `MAX_SIZE` are not.
    const mayBeClass = !(value instanceof Thing && value.later) || /(?:^|\.)[A-Z]\w*[a-z]\w*$/.test(value.name)
    return mayBeClass && this.#run.force(value) instanceof ClassValue
  }

  #assign(to: Target, value: Value, scope: Scope, declares: boolean | undefined): void {
    // In an uncertain branch, a plain string doesn't replace a partly known text, and a boolean
    // becomes an unknown value, so that a later test of it doesn't choose one branch.
    const { isUncertain } = this.#frames.current
    // `if not path: path = "/"`
    if (isUncertain && typeof value === 'string' && to.is === 'name' && scope.get(to.name) instanceof Text) return
    // Another branch may set the opposite.
    this.#run.bind(to, isUncertain && typeof value === 'boolean' ? new Thing() : value, scope, declares)
  }

  #blockScope(scope: Scope): Scope {
    return this.#run.language.hasFunctionScopes ? scope : new Scope(scope.file, scope)
  }

  #loop({ key, item, over, body }: Statement & { is: 'loop' }, scope: Scope): void {
    const value = over && this.#run.force(this.#run.evaluate(over, scope))
    // A known null has nothing to go through. A loop without `over` gives undefined instead and
    // still gets its single pass below.
    if (value === null) return
    const all = (value !== undefined && this.#run.language.itemsOf?.(value)) || value
    const run = (index: Value, value: Value) => {
      // Each pass gets its own scope in languages with block scopes, so a function made in the
      // body keeps the item of its pass.
      const inner = this.#blockScope(scope)
      if (key) this.#run.bind(key, index, inner, true)
      if (item) this.#run.bind(item, value, inner, true)
      this.#run.runAll(body, inner)
    }
    if (all instanceof List && all.items.length > 0) {
      for (const [index, value] of all.items.slice(0, MOST_ITEMS).entries()) run(index, value)
    } else if (hasFields(all)) {
      // `entriesOf` gives back classes and tuples that are keys, where `fields` only has the names
      // made for them.
      const entries = all instanceof Thing ? entriesOf(all) : [...all.fields]
      for (const [index, value] of entries.slice(0, MOST_ITEMS)) run(index, value)
    } else {
      // An empty list also ends up here, because code that isn't known may fill it. The item takes
      // the declared type of the list.
      const item = new Thing('', all instanceof List ? all.type : undefined)
      if (value instanceof Thing && value.givenTo) item.givenTo = value.givenTo
      // `/stations/%d` with the index is a path with a parameter.
      run(new Thing(key?.is === 'name' ? key.name : ''), item)
    }
  }

  declareClass(code: ClassCode, scope: Scope): Value {
    // Most classes are only names.
    const methods = once(() => new Map(code.methods.map((method) => [method.name, { code: method }])))
    // `class Login(Login)` extends an imported class with the same name.
    const isOuter = (base: Expression) => base.is === 'name' && base.name === code.name
    // Looked up now, because the bases are evaluated later, when the name already stands for the
    // new class. It would then extend itself.
    const outer = code.bases.some(isOuter) ? scope.get(code.name) : undefined
    const baseOf = (base: Expression) =>
      outer !== undefined && isOuter(base) ? outer : this.#run.evaluate(base, scope)
    const bases = () => code.bases.map((base) => this.#run.force(baseOf(base)))
    const made = new ClassValue(code, scope, (name) => methods().get(name), bases)
    const names = once(() => new Set(code.body?.flatMap(namesDeclaredBy)))
    // The body waits until one of its own values is needed. With `names`, the class can answer for
    // other names without running it.
    made.prepareWith(names, () => {
      const { body } = code
      if (!body) return
      const inner = new Scope(scope.file, scope)
      inner.declares = made
      this.#run.runAll(body, inner)
      // Methods are left out of the statics, since they are found through the lookup given to the
      // class.
      for (const [name, value] of inner.names) if (!methods().has(name)) made.statics.set(name, value)
    })
    // Without the language's hook the body runs at once; if the hook returns false, it waits for
    // its first use.
    if (this.#run.language.declaresRoutes?.(made) ?? true) made.declare()
    return code.decorators?.length && this.#run.language.decorate
      ? this.#run.language.decorate(this.#run, made, scope)
      : made
  }

  bind(to: Target, value: Value, scope: Scope, declares?: boolean): void {
    switch (to.is) {
      case 'name':
        // A declaration stays in this scope, even if an outer one has the name. Otherwise the
        // innermost scope that has it changes, or the outermost if none does.
        if (declares) scope.names.set(to.name, value)
        else scope.set(to.name, value)
        return
      case 'member': {
        const found = this.#run.evaluate(to.of, scope)
        // Setting a field shouldn't compute the object, so the change is added to its `later`. A
        // value that carries a router can't wait and forces the object now.
        if (found instanceof Thing && found.later && !this.#run.carriesRouter(value)) {
          // The old function must be held here, or the new one would call itself. Several
          // assignments wrap each other and so apply in order.
          const { later } = found
          found.later = () => {
            const made = this.#run.force(later())
            if (made instanceof Thing) this.#members.set(made, to.name, value)
            return made
          }
          return
        }
        const on = this.#run.force(found)
        if (on instanceof Thing) this.#members.set(on, to.name, value)
        else if (on instanceof ClassValue) on.statics.set(to.name, value)
        else if (on instanceof FunctionValue) this.#members.objectOf(on).fields.set(to.name, value)
        return
      }
      case 'item': {
        // In a list, an index within range replaces the item and any other key appends: with two
        // items, key 5 writes index 2, which leaves no gap.
        const on = this.#run.force(this.#run.evaluate(to.of, scope))
        const key = this.#run.force(this.#run.evaluate(to.key, scope))
        if (on instanceof List)
          on.items[typeof key === 'number' && key >= 0 && key < on.items.length ? key : on.items.length] = value
        else if (on instanceof Thing) setItem(on, key, value)
        // For `table[a][b] = c` the row is a, b, c; for `table[a] = b` it is a, b. The language
        // may read such a row as a route.
        const outer = to.of.is === 'item' ? [{ value: this.#run.evaluate(to.of.key, scope), code: to.of.key }] : []
        const row = [...outer, { value: key, code: to.key }, { value, code: to }]
        this.#run.language.assumeRoute?.(this.#run, row, { file: scope.file, code: to })
        return
      }
      case 'fields':
        for (const { key, to: inner, otherwise } of to.fields) {
          const found = this.#run.member(value, key)
          // A default is used only for a value without a type or router, so it doesn't hide
          // anything that is already known about the field.
          const isKnown = !(found instanceof Thing) || found.type || found.router || !otherwise
          this.#run.bind(inner, isKnown ? found : this.#run.evaluate(otherwise!, scope), scope, declares)
        }
        if (to.rest) scope.names.set(to.rest, value)
        return
      case 'items': {
        // A value that isn't a list counts as the first item. Positions without an item get an
        // unknown value, so every name is bound.
        const itemOf = (index: number): Value => {
          const list = this.#run.force(value)
          const item = list instanceof List ? list.items[index] : index === 0 ? list : undefined
          return item === undefined ? new Thing() : item
        }
        for (const [index, inner] of to.items.entries())
          if (inner) this.#run.bind(inner, this.#itemWhenNeeded(value, index, itemOf), scope, declares)
      }
    }
  }

  /**
   * Taking items from a list that isn't computed yet gives items that aren't either; the first one
   * needed forces the list.
   */
  #itemWhenNeeded(list: Value, index: number, itemOf: (index: number) => Value): Value {
    if (!(list instanceof Thing && list.later)) return itemOf(index)
    // The declared type of several results is that of the first.
    const item = new Thing(list.name, index === 0 ? () => list.type : undefined)
    // Each item remembers its own index, and `itemOf` forces the list only when this runs.
    item.later = () => itemOf(index)
    return item
  }
}

/** Whether a call may only fill a table, or load a plugin that does: `addRoute('/orders', list)`, `require(file)` */
const isForEffect = (code: Expression): boolean =>
  code.is === 'call' &&
  code.callee.is === 'name' &&
  (/Routes?$/.test(code.callee.name) ||
    (code.callee.name === 'require' && code.given.some(({ value }) => value.is !== 'constant')))

// A record may have the type of a map: `type Routes map[string]Route`
const hasFields = (value: Value | undefined): value is Thing | ModuleValue =>
  (value instanceof ModuleValue || (value instanceof Thing && (value.isRecord || !value.type))) && value.fields.size > 0
