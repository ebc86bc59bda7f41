/*
 * Turns the text of a script or a data file into statements of a small common form. Data becomes
 * one assignment to `module.exports`; scripts go through `ScriptParser`, and again one statement
 * at a time if a bracket or a template has no end. The parser's methods share one current token: a
 * method begins at the first token of what it reads and stops at the token after it, so their
 * calls follow the order of the text. Syntax without its own kind of statement is rewritten, for
 * example an interface as a class and a namespace as a called function.
 */
import { parseDocument } from 'yaml'
import { attempt } from '../../../../common/attempt.ts'
import { switchOn } from '../../program/cases.ts'
import type { Entry, Expression, Import, ModuleCode, Span, Statement } from '../../program/code.ts'
import { namesIn } from '../../program/declared-names.ts'
import { ClassParser } from './classes.ts'
import { asTest, nothing, targetOf, unquoted } from './expressions.ts'

// Longer texts are bundles.
const LONGEST = 500_000
// In formatted code, no other lines of a file start like this.
const STATEMENT = /^[\w$@]/gm

/** Translates a file in TypeScript or JavaScript. The bodies of functions are only read when they run. */
export function translateScript(file: string, text: string): ModuleCode {
  // `.json5` doesn't match here, since the name must end after `json`. It is read as a script
  // instead, which allows its comments and unquoted keys.
  if (/\.(?:json|ya?ml)$/.test(file)) return translateData(text, file.endsWith('.json') ? JSON.parse : parseYaml)
  // A type assertion like `<Order>value` would be an element in other files.
  const code = file.endsWith('.json5') ? `module.exports = ${text}` : text
  // Elements are ruled out for `.ts`, `.mts` and `.cts` only, so `<` can start one in `.js` and
  // `.tsx` files. A text above the limit gives no statements and therefore no imports.
  const statements = text.length > LONGEST ? [] : statementsOf(code, !/\.[cm]?ts$/.test(file))
  return { text, statements, imports: statements.filter((statement) => statement.is === 'import') }
}

function statementsOf(text: string, hasElements: boolean): Statement[] {
  const parser = new ScriptParser(text, hasElements)
  const statements = parser.statementsIn({ from: 0, to: text.length })
  if (!parser.isIncomplete) return statements
  // Code that is still being written would hide everything below it, so read each statement by itself.
  const starts = Array.from(text.matchAll(STATEMENT), ({ index }) => index)
  // Statements starting at 0, 40 and 90 in a text of 120 characters are read as 0–40, 40–90 and
  // 90–120. Cutting the text at `to` keeps an open bracket from reaching into the next statement,
  // while keeping its beginning leaves all positions valid for the whole text.
  return starts.flatMap((from, at) => {
    const to = starts[at + 1] ?? text.length
    return new ScriptParser(text.slice(0, to), hasElements).statementsIn({ from, to })
  })
}

/** Unknown tags are ignored: `!Ref Orders` is "Orders". Errors in one part don't hide the others. */
const parseYaml = (text: string): unknown =>
  text.length > LONGEST ? null : parseDocument(text, { logLevel: 'silent', merge: true }).toJS()

/**
 * The parts of the data have no positions of their own, so each expression spans the whole file.
 * `{ "port": 80 }` becomes a record with the key `port` and the constant 80, assigned to
 * `module.exports`.
 */
function translateData(text: string, parse: (text: string) => unknown): ModuleCode {
  const span = { from: 0, to: text.length }
  const translate = (value: unknown): Expression => {
    if (Array.isArray(value)) return { ...span, is: 'list', items: value.map(translate) }
    if (typeof value !== 'object' || value === null) return { ...span, is: 'constant', value: value as string | null }
    const entries = Object.entries(value).map(([name, each]) => {
      return { ...span, key: { ...span, is: 'constant', value: name } as const, value: translate(each) }
    })
    return { ...span, is: 'record', entries }
  }
  const value = attempt(() => translate(parse(text)))
  return { text, statements: value ? [{ is: 'assign', to: exportsAt(span), value }] : [], imports: [] }
}

/** `module.exports` */
const exportsAt = ({ from, to }: Span): Expression => ({
  from,
  to,
  is: 'member',
  of: { from, to, is: 'name', name: 'module' },
  name: 'exports',
})

class ScriptParser extends ClassParser {
  statementsIn(span: Span): Statement[] {
    const statements: Statement[] = []
    this.start(span)
    try {
      // A `}` ends `#readInto` even when no block is open. Skipping it here lets the reading go on
      // after a stray brace instead of ending the file there.
      for (; this.token; this.next()) this.#readInto(statements)
    } catch (error) {
      // Generated code may be nested too deeply.
      if (!(error instanceof RangeError)) throw error
    }
    return statements
  }

  /** Reads statements until the brace that ends their block. */
  #readInto(statements: Statement[]): void {
    while (this.token && this.token !== '}') {
      const { from } = this
      for (const statement of this.#statement()) statements.push(statement)
      // If nothing was read, as with a sign that starts no expression, the token has to be skipped
      // or this loop would never end.
      if (this.from === from) this.next()
    }
  }

  /** Reads the statements in braces, or a single one. */
  protected block(): Statement[] {
    if (!this.skip('{')) return this.#statement()
    const statements: Statement[] = []
    this.#readInto(statements)
    this.skip('}')
    return statements
  }

  /** Whether a word starts a declaration, and isn't a name. */
  #declares(): boolean {
    // The next characters tell `type Order = …` from `type = next`, and `module Shop {` from
    // `module.exports = …`: an equals sign or a dot after the word means that it is an ordinary
    // name.
    return /^[\w$"'{@]/.test(this.peek()) && !/^(?:in|of|as)$/.test(this.peek())
  }

  /**
   * One statement of the text may give several, as `const a = 1, b = 2` does, or none, as an
   * import of types does. An empty list isn't an error.
   */
  #statement(): Statement[] {
    const { token, from, kind } = this
    if (token === '{') return [{ is: 'block', body: this.block() }]
    if (token === ';') {
      this.next()
      return []
    }
    if (token === '@') {
      const decorators = this.decorators()
      return this.skip('export') ? this.#export(decorators) : this.#class(from, decorators)
    }
    if (kind !== 'name') return this.#run()
    switch (token) {
      case 'const':
      case 'let':
      case 'var':
        // `peek` shows just two characters, which `const entries` shares with `const enum`, so the
        // whole word is tested before `const` is skipped.
        if (this.peek() === 'en' && /enum\s/y.test(this.text.slice(this.codeAfter(this.to)))) this.next()
        return this.token === 'enum' ? this.#enum() : this.#variables()
      case 'function':
        this.next()
        return this.#function(from)
      case 'async':
        // `async fuel => …` passes this test as well. It is then read from `fuel` on, as an arrow
        // function without its `async`.
        if (!/^fu/.test(this.peek())) return this.#run()
        this.next()
        if (!this.skip('function')) return this.#run()
        return this.#function(from)
      case 'abstract':
      case 'declare':
        if (!this.#declares()) return this.#run()
        this.next()
        return this.#statement()
      case 'class':
        return this.#class(from, [])
      case 'interface':
        return this.#declares() ? this.#interface() : this.#run()
      case 'type':
        return this.#declares() ? this.#typeAlias() : this.#run()
      case 'enum':
        return this.#enum()
      case 'namespace':
      case 'module':
      case 'global':
        return this.#declares() ? this.#namespace() : this.#run()
      case 'import':
        return /^[(.]/.test(this.peek()) ? this.#run() : this.#import()
      case 'export':
        this.next()
        return this.#export([])
      case 'return': {
        this.next()
        // A value must begin on the line of `return`; what follows on the next line is a statement
        // of its own. In `return a, b`, the value is `b`.
        const isEmpty = this.isOnNewLine || /^[;}]?$/.test(this.token)
        return [{ is: 'return', ...(!isEmpty && { value: this.sequence().at(-1)! }) }]
      }
      case 'throw':
        this.next()
        this.expression()
        return [{ is: 'return' }]
      case 'continue':
      case 'break':
        this.next()
        if (this.kind === 'name' && !this.isOnNewLine) this.next()
        return token === 'continue' ? [{ is: 'return' }] : []
      case 'if': {
        this.next()
        const test = this.#test()
        const first = this.block()
        // In `if (a) b(); else c()`, the semicolon stands before `else`, which would otherwise not
        // be found.
        this.skip(';')
        return [{ is: 'branches', test, blocks: [first, this.skip('else') ? this.block() : []] }]
      }
      case 'switch':
        return this.#switch()
      case 'for':
        return this.#for()
      case 'while':
        this.next()
        this.#test()
        return [{ is: 'loop', body: this.block() }]
      case 'do': {
        this.next()
        const body = this.block()
        this.skip(';')
        if (this.skip('while')) this.#test()
        return [{ is: 'loop', body }]
      }
      case 'try':
        return this.#try()
      default:
        if (!this.peek().startsWith(':')) return this.#run()
        this.next()
        this.next()
        return this.#statement()
    }
  }

  #run(): Statement[] {
    return this.sequence().map((value) =>
      value.is === 'assigned' ? { is: 'assign', to: value.target, value: value.value } : { is: 'run', value },
    )
  }

  #inParentheses(): Expression {
    this.skip('(')
    const value = this.sequence().at(-1)!
    this.close(')')
    return value
  }

  #test = (): Expression => asTest(this.#inParentheses())

  #variables(): Statement[] {
    const statements: Statement[] = []
    do {
      this.next()
      const to = targetOf(this.target())
      this.skip('!')
      const type = this.annotation()
      const value = this.skip('=') ? this.expression() : undefined
      // The type is kept only without a value, as in `let order: Order`, where it is all that is
      // known about the variable.
      statements.push({ is: 'assign', to, declares: true, ...(value ? { value } : type && { type }) })
    } while (this.token === ',')
    return statements
  }

  #for(): Statement[] {
    this.next()
    this.skip('await')
    const { from } = this
    if (!this.skip('(')) return []
    const declares = /^(?:const|let|var)$/.test(this.token)
    if (declares) this.next()
    const target = this.token === ';' ? undefined : targetOf(this.target())
    const isOf = this.token === 'of'
    if (target && (isOf || this.token === 'in')) {
      this.next()
      const over = this.expression()
      this.close(')')
      return [{ is: 'loop', ...(isOf ? { item: target } : { key: target }), over, body: this.block() }]
    }
    const value = target && this.skip('=') ? this.expression() : undefined
    const setup: Statement[] = target && value ? [{ is: 'assign', to: target, value, declares: true }] : []
    // `from` is the opening bracket, so this skips the rest of `(let i = 0; i < 3; i++)` at once.
    // The test and the step are not read; the result is a block with `i = 0` followed by the loop.
    this.continueAt(this.endOfBrackets(from))
    return [{ is: 'block', body: [...setup, { is: 'loop', body: this.block() }] }]
  }

  #switch(): Statement[] {
    this.next()
    const value = this.#inParentheses()
    this.skip('{')
    const cases: { values: Expression[]; body: Statement[] }[] = []
    while (this.token && !this.skip('}')) {
      const { from } = this
      if (this.skip('case')) {
        const each = this.expression(true)
        // `case 'get': case 'head': …`
        const last = cases.at(-1)
        // `case 'get'` has no body yet when `'head'` is read, so both values end up in one entry.
        // A default has no values and takes none in.
        if (last?.values.length && last.body.length === 0) last.values.push(each)
        else cases.push({ values: [each], body: [] })
      } else if (this.token === 'default' && this.peek().startsWith(':')) {
        this.next()
        cases.push({ values: [], body: [] })
      } else cases.at(-1)?.body.push(...this.#statement())
      // Takes the colon after a value or `default`. If the round read nothing at all, a token is
      // skipped so that the loop ends.
      if (!this.skip(':') && this.from === from) this.next()
    }
    return switchOn(value, cases)
  }

  #try(): Statement[] {
    this.next()
    const statements: Statement[] = [{ is: 'block', body: this.block() }]
    if (this.skip('catch')) {
      if (this.token === '(') this.continueAt(this.endOfBrackets(this.from))
      // The block of `catch` becomes a branch without a test; those of `try` and `finally` are
      // plain blocks before and after it.
      statements.push({ is: 'branches', blocks: [this.block()] })
    }
    if (this.skip('finally')) statements.push({ is: 'block', body: this.block() })
    return statements
  }

  #function(from: number): Statement[] {
    // A body ends in a brace, an overload like `function list(): string` doesn't. Nameless
    // functions are dropped as well, so `#export` reads those after `default` itself.
    const code = this.functionCode(from)
    // Overloads have no body.
    return this.text[code.to - 1] === '}' && code.name ? [{ is: 'function', code }] : []
  }

  #class(from: number, decorators: readonly Expression[]): Statement[] {
    this.skip('abstract')
    this.skip('class')
    return [{ is: 'class', code: this.classCode(from, decorators) }]
  }

  #interface(): Statement[] {
    const { from } = this
    this.next()
    const name = this.token
    this.next()
    this.typeParameters()
    if (this.skip('extends'))
      do this.type()
      while (this.skip(','))
    const { fields } = this.members()
    const code = { from, to: this.last, name, bases: [], fields, methods: [], isInterface: true } as const
    return [{ is: 'class', code }]
  }

  #typeAlias(): Statement[] {
    this.next()
    const to = this.#name()
    this.typeParameters()
    this.skip('=')
    return [{ is: 'assign', to, value: this.type() ?? nothing(to), declares: true }]
  }

  #name(): Expression {
    const { from, to, token } = this
    this.next()
    return { from, to, is: 'name', name: token }
  }

  #enum(): Statement[] {
    const { from } = this
    this.next()
    const to = this.#name()
    const entries: Entry[] = []
    this.skip('{')
    while (this.token && this.token !== '}') {
      const key = this.key()
      const value = this.skip('=') ? this.expression() : nothing(key)
      entries.push({ from: key.from, to: this.last, key, value })
      if (!this.skip(',')) break
    }
    this.close('}')
    return [{ is: 'assign', to, value: { from, to: this.last, is: 'record', entries }, declares: true }]
  }

  /**
   * `namespace Shop { const a = 1; export const b = a }` becomes a call of a function without
   * parameters: it declares `a` and `b`, returns `{ b }`, and `Shop` is assigned the result.
   */
  #namespace(): Statement[] {
    const { from } = this
    this.next()
    const to = this.#name()
    while (this.token && this.token !== '{') this.next()
    const body = this.block()
    const span = { from, to: this.last }
    const entries = body.flatMap((statement): Entry[] =>
      statement.is === 'export'
        ? [{ ...span, key: { ...span, is: 'constant', value: statement.name }, value: statement.value }]
        : [],
    )
    // A function keeps the other names of the namespace to itself.
    const result: Statement = { is: 'return', value: { ...span, is: 'record', entries } }
    const code = { ...span, name: '', parameters: [], body: () => [...body, result] }
    const value: Expression = { ...span, is: 'call', callee: { ...span, is: 'function', code }, given: [] }
    return [{ is: 'assign', to, value, declares: true }]
  }

  #import(): Statement[] {
    this.next()
    // `import type from './type'` has a default import called `type`, which the test for `fr`
    // recognizes. An import of types is still read to its end, then left out.
    const isType = this.token === 'type' && /^[\w{*]/.test(this.peek()) && !/^fr/.test(this.peek())
    const names: { name: string; as: string }[] = []
    let whole: string | undefined
    // The loop ends at the string that names the module, at once for `import './setup'`. `import
    // shop, { list as all } from './shop'` collects `default` as `shop` and `list` as `all`.
    while (this.token && this.kind !== 'string') {
      if (this.skip('*')) {
        this.skip('as')
        whole = this.token
      } else if (this.token === '{') {
        names.push(...this.#listed())
        continue
      } else if (this.kind === 'name' && this.token !== 'from') {
        const to = this.#name()
        // `import orders = require('./orders')`
        if (this.skip('=')) return [{ is: 'assign', to, value: this.expression(), declares: true }]
        names.push({ name: 'default', as: to.is === 'name' ? to.name : '' })
        continue
      }
      this.next()
    }
    const module = this.#module()
    return isType ? [] : [{ is: 'import', module, names, ...(whole !== undefined && { whole }) }]
  }

  #module(): string {
    const { token } = this
    this.next()
    // `with { type: 'json' }`
    if (this.token === 'with' || this.token === 'assert') {
      this.next()
      this.block()
    }
    return unquoted(token)
  }

  /** Reads the names of `{ list, show as default }`. */
  #listed(): { name: string; as: string }[] {
    const names: { name: string; as: string }[] = []
    this.skip('{')
    while (this.token && !this.skip('}')) {
      // `type` is a modifier in `{ type Order }` but a name in `{ type }`, `{ type, list }` and `{
      // type as kind }`. Names with the modifier are read and left out.
      const isType = this.token === 'type' && !/^[,}]/.test(this.peek()) && !/^as/.test(this.peek())
      if (isType) this.next()
      const name = this.token
      this.next()
      const as = this.skip('as') ? this.token : name
      // Moves past the second name if there was one. In `list as list` both are equal, so the
      // token is compared too; in `{ list, show }`, the token is a comma and stays.
      if (as !== name || this.token === as) this.next()
      if (!isType) names.push({ name, as })
      this.skip(',')
    }
    return names
  }

  #export(decorators: readonly Expression[]): Statement[] {
    const { from } = this
    if (this.token === 'type' && /^[{*]/.test(this.peek())) this.next()
    if (this.token === '*') return this.#exportAll()
    if (this.token === '{') {
      const names = this.#listed()
      if (this.skip('from')) return [{ is: 'import', module: this.#module(), names, isExported: true }]
      const span = { from, to: this.last }
      return names.map(({ name, as }) => ({ is: 'export', name: as, value: { ...span, is: 'name', name } }))
    }
    if (this.skip('=')) return [{ is: 'assign', to: exportsAt({ from, to: this.last }), value: this.expression() }]
    const isDefault = this.skip('default')
    const declares =
      /^(?:function|class|abstract|interface|@)$/.test(this.token) ||
      /^async\s+function\b/.test(this.text.slice(this.from, this.from + 30))
    if (isDefault && !declares) return [{ is: 'export', name: 'default', value: this.expression() }]
    const start = this.from
    const isClass = decorators.length > 0 || this.token === 'class'
    // Only functions after `default` may be nameless, and `#function` would drop those, so they
    // are read here.
    const isFunction = isDefault && !isClass && !/^(?:abstract|interface|@)$/.test(this.token)
    if (isFunction) {
      this.skip('async')
      this.skip('function')
    }
    const all: Statement[] = isFunction
      ? [{ is: 'function', code: this.functionCode(start) }]
      : isClass
        ? this.#class(start, decorators)
        : this.#statement()
    const [only] = all
    const span = { from: start, to: this.last }
    // Nothing can refer to a nameless declaration, so `export default class {}` is exported as a
    // value. With a name, it is declared first and then exported by that name.
    if (isDefault && only && (only.is === 'function' || only.is === 'class') && !only.code.name)
      return [{ is: 'export', name: 'default', value: { ...span, ...only } as Expression }]
    const names = all.flatMap((statement) =>
      statement.is === 'assign' ? namesIn(statement.to) : 'code' in statement ? statement.code.name : [],
    )
    const exported = names.map(
      (name): Statement => ({ is: 'export', name: isDefault ? 'default' : name, value: { ...span, is: 'name', name } }),
    )
    // The declarations come first because the exports refer to them by name.
    return [...all, ...exported]
  }

  /** `export * from './orders'`, `export * as orders from './orders'` */
  #exportAll(): Statement[] {
    this.next()
    const whole = this.skip('as') ? this.token : undefined
    if (whole !== undefined) this.next()
    this.skip('from')
    const from: Import = { module: this.#module(), isExported: true }
    return [{ is: 'import', ...from, ...(whole === undefined ? { all: true } : { whole }) }]
  }
}
