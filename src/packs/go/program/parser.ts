/*
 * Translates Go source into the statements and expressions that the interpreter runs, by recursive
 * descent over a stream of tokens. Statements read expressions, and these descend by operator
 * precedence to operands, literals and types, which may in turn contain functions. The body of a
 * function is parsed by a new `Parser` when it is first asked for. The methods share the position
 * in the tokens, a depth counter and a flag for headers, so a method that changes the flag has to
 * restore it. Code without a known meaning becomes an `other` expression, and loops step over a
 * token if nothing was read, so that broken code still comes to an end.
 */
import { once } from '../../../../common/once.ts'
import { switchOn } from '../../program/cases.ts'
import type {
  Argument,
  ClassCode,
  Entry,
  Expression,
  FunctionCode,
  Operator,
  Parameter,
  Span,
  Statement,
  Target,
} from '../../program/code.ts'
import { isIndentedBelow } from '../../program/indentation.ts'
import { Tokens } from './tokens.ts'

/** A type in the code. Pointers count as the type that they point to. */
interface Type {
  /**
   * What the interpreter gets for this type, while `is` only guides the parser.
   */
  code: Expression
  /**
   * Decides how braces after the type are read: as items, as entries with computed keys, or as
   * fields.
   */
  is: 'list' | 'map' | 'named' | 'other'
  /** The type of the items. */
  item?: Type
}

/**
 * Higher numbers bind more tightly. A sign that isn't listed counts as 0, which ends the
 * expression before it.
 */
const PRECEDENCE: Readonly<Record<string, number>> = {
  '||': 1,
  '&&': 2,
  '==': 3,
  '!=': 3,
  '<': 3,
  '<=': 3,
  '>': 3,
  '>=': 3,
  '+': 4,
  '-': 4,
  '|': 4,
  '^': 4,
  '*': 5,
  '/': 5,
  '%': 5,
  '<<': 5,
  '>>': 5,
  '&': 5,
  '&^': 5,
}
/**
 * The operators that the interpreter is told about. Others, such as `<`, become an `other`
 * expression that keeps both operands.
 */
const OPERATORS: Readonly<Record<string, Operator>> = { '==': '==', '!=': '!=', '>': '>', '&&': '&&', '||': '||' }
/**
 * Apart from `!`, these signs are dropped, so `&order` and `*order` both stand for `order`.
 */
const UNARY = new Set(['!', '&', '*', '-', '+', '^', '<-', '~'])
/**
 * Keeps deeply nested code from exhausting the call stack. Beyond this depth tokens are stepped
 * over instead of parsed.
 */
const MOST_DEPTH = 150

/**
 * Parses Go code and translates it. The code may contain errors. `from` is the position of the code in the file, and
 * `start` that of the first token in the code.
 */
export class Parser {
  readonly #tokens: Tokens
  readonly #from: number
  /**
   * Counts nested statements, expressions, literals and types together. Each method that raises it
   * has to lower it again before it returns.
   */
  #depth = 0
  /** Whether the code is between `if`, `for` or `switch` and its block, where a brace doesn't start a literal. */
  #isHeader = false
  /** The named results of the function around the code, which `return` returns without a value. */
  readonly #results: readonly Parameter[]

  constructor(text: string, from: number, start = 0, results: readonly Parameter[] = []) {
    this.#tokens = new Tokens(text, start)
    this.#from = from
    // Results without a name or named `_` can't be returned by a bare `return`, so they are left
    // out.
    this.#results = results.filter(({ to }) => to.is === 'name' && to.name !== '_')
  }

  /** Parses a declaration of variables, constants or types. */
  declarations(): Statement[] {
    const tokens = this.#tokens
    const isType = tokens.is('type')
    tokens.next()
    const all: Statement[] = []
    const add = () => {
      const before = tokens.from
      if (isType) all.push({ is: 'class', code: this.#class() })
      else all.push(...this.#variables())
      tokens.skip(';')
      // If nothing was read, a token is stepped over. Otherwise the loop over a group in
      // parentheses would never end.
      if (tokens.from === before) tokens.next()
    }
    if (!tokens.skip('(')) add()
    else while (!tokens.is(')') && tokens.kind !== 'end') add()
    tokens.skip(')')
    return all
  }

  /** Parses a function without its body, which is parsed when it runs. Only declared functions have a name. */
  function(isDeclared = false): FunctionCode {
    const tokens = this.#tokens
    const { from } = tokens
    tokens.skip('func')
    // A receiver such as `(h *Handler)` has the form of a parameter list, and its first entry is
    // the receiver.
    const [receiver] = isDeclared && tokens.is('(') ? this.#parameters() : []
    const name = isDeclared ? tokens.value : ''
    if (isDeclared) tokens.next()
    // Type parameters, as in `func Register[T any](`, are stepped over.
    if (isDeclared && tokens.is('[')) this.#skipBrackets()
    const parameters = tokens.is('(') ? this.#parameters() : []
    const results = this.#functionResults()
    const [{ type: result } = {}] = results
    const start = tokens.from
    // A body has to open on the line where the signature ends. A brace on a later line belongs to
    // something else.
    const hasBody = tokens.is('{') && !tokens.isFirst
    // The code after a function literal still has to be parsed, so its block is passed over here.
    // After a declared function, the parser stays at the opening brace.
    if (hasBody && !isDeclared) tokens.skipBlock()
    const type = receiver?.type
    return {
      ...this.#span(from),
      name,
      parameters,
      ...(result && { result }),
      body: once(() => (hasBody ? new Parser(tokens.text, this.#from, start, results).body() : [])),
      ...(receiver?.to.is === 'name' && receiver.to.name !== '_' && { self: receiver.to.name }),
      ...(type?.is === 'name' && { of: type.name }),
    }
  }

  /** Parses the body of a function. */
  body(): Statement[] {
    // Named results exist as variables from the start of the body: with `(orders []Order)`, the
    // body can set `orders` and a bare `return` finds it.
    const declared = this.#results.map(
      ({ to, type }): Statement => ({ is: 'assign', to, declares: true, ...(type && { type }) }),
    )
    return [...declared, ...this.block()]
  }

  /** Parses the statements between braces. */
  block(): Statement[] {
    const tokens = this.#tokens
    if (!tokens.skip('{')) return []
    const isHeader = this.#isHeader
    // Within the braces literals are allowed again, even if the block is part of a function in the
    // header of an `if`. The old state comes back after the last statement.
    this.#isHeader = false
    const all: Statement[] = []
    while (!tokens.is('}') && tokens.kind !== 'end') this.#statementInto(all)
    this.#isHeader = isHeader
    tokens.next()
    return all
  }

  #statementInto(all: Statement[]): void {
    const tokens = this.#tokens
    const { from } = tokens
    if (++this.#depth > MOST_DEPTH) tokens.next()
    else all.push(...this.#statement())
    this.#depth--
    tokens.skip(';')
    // The code may contain errors.
    if (tokens.from === from) tokens.next()
  }

  /** Returns the span from a position to the end of the last token. */
  #span(from: number): Span {
    // Positions in the tokens count from the start of the parsed text, and adding `#from` turns
    // them into positions in the file.
    return { from: from + this.#from, to: this.#tokens.last + this.#from }
  }

  /**
   * Stands for a value that isn't known. The parts keep the expressions within it, such as calls,
   * from getting lost.
   */
  #other(from: number, parts: readonly Expression[] = []): Expression {
    return { ...this.#span(from), is: 'other', parts }
  }

  #statement(): Statement[] {
    const tokens = this.#tokens
    // A statement can start with a sign without being a block, as in `*order = value` or `<-done`.
    if (tokens.kind === 'sign') return tokens.is('{') ? [{ is: 'block', body: this.block() }] : this.#simple()
    switch (tokens.value) {
      case 'var':
      case 'const':
      case 'type':
        return this.declarations()
      case 'return':
        return [this.#return()]
      case 'if':
        return this.#if()
      case 'for':
        return this.#for()
      case 'switch':
      case 'select':
        return this.#switch()
      case 'go':
      case 'defer':
        // The call is treated as if it ran right here, without regard to the delay or the
        // concurrency.
        tokens.next()
        return [{ is: 'run', value: this.#expression() }]
      case 'break':
      case 'continue':
      case 'goto':
      case 'fallthrough':
        tokens.next()
        // Takes the label of `break orders`. A name on the next line already belongs to the next
        // statement.
        if (tokens.kind === 'name' && !tokens.isFirst) tokens.next()
        return []
      default:
        return this.#simple()
    }
  }

  #return(): Statement {
    const tokens = this.#tokens
    tokens.next()
    const { from } = tokens
    // Go ends the statement at the line break, so a value on the next line isn't returned.
    const isBare = tokens.isFirst || tokens.is('}') || tokens.is(';')
    const named = this.#results.flatMap(({ to }) => (to.is === 'name' ? to : []))
    const [first, ...others] = isBare ? named : this.#expressions()
    // A single value is returned as it is. `return orders, nil` becomes a tuple of two items, and
    // a bare `return` without named results has no value.
    if (!first || others.length === 0) return { is: 'return', ...(first && { value: first }) }
    return { is: 'return', value: { ...this.#span(from), is: 'list', items: [first, ...others], isTuple: true } }
  }

  /** Parses an expression, an assignment, or a label. */
  #simple(): Statement[] {
    const tokens = this.#tokens
    const { from } = tokens
    const left = this.#expressions()
    // A sign at the start of the next line doesn't belong to this statement.
    const sign = tokens.isFirst ? '' : tokens.value
    switch (sign) {
      case ':=':
      case '=': {
        tokens.next()
        // `for _, order := range orders {`
        if (tokens.is('range')) return left.map((to) => ({ is: 'assign', to, declares: true }))
        // Both signs assign, but only `:=` declares the names on the left.
        return assigned(left, this.#expressions(), sign === ':=')
      }
      case '+=': {
        tokens.next()
        const [to] = left
        // `path += "/orders"` becomes an assignment to `path` of the joined parts `path` and
        // `"/orders"`.
        const value = this.#expression()
        return to ? [{ is: 'assign', to, value: { ...this.#span(from), is: 'joined', parts: [to, value] } }] : []
      }
      case '<-':
        // The value sent to a channel is read only to get past it.
        tokens.next()
        this.#expression()
        return []
      case '++':
      case '--':
      case ':':
        // `index++` has no effect here. After a label such as `retry:`, the labeled code follows
        // as a statement of its own.
        tokens.next()
        return []
      default:
        // Other assignments with an operator, such as `-=`, are read and dropped, so the variable
        // keeps its earlier value. Comparisons such as `<=` don't get here, as the expression
        // before has already taken them.
        if (/^[^=]+=$/.test(sign)) {
          tokens.next()
          this.#expression()
          return []
        }
        return left.map((value) => ({ is: 'run', value }))
    }
  }

  /** Parses `orders, err := load(); err != nil` before a block. */
  #header(): { setup: Statement[]; last: Statement[] } {
    const tokens = this.#tokens
    const isHeader = this.#isHeader
    this.#isHeader = true
    // Each semicolon starts a new part. `orders, err := load(); err != nil` gives the assignment
    // as `setup` and the comparison as `last`, while a header without a semicolon has an empty
    // `setup`.
    const parts: Statement[][] = [[]]
    // Without a block, the header is still being written.
    const isOver = () => tokens.is('{') || (tokens.isFirst && tokens.text[tokens.last - 1] !== ';')
    while (!isOver() && tokens.kind !== 'end') {
      const { from } = tokens
      if (tokens.skip(';')) parts.push([])
      else parts.at(-1)!.push(...this.#simple())
      if (tokens.from === from) tokens.next()
    }
    // Has to happen before the caller parses the block.
    this.#isHeader = isHeader
    return { setup: parts.slice(0, -1).flat(), last: parts.at(-1)! }
  }

  #if(): Statement[] {
    const tokens = this.#tokens
    tokens.next()
    const { setup, last } = this.#header()
    // A condition that isn't a plain expression leaves the test out, and both blocks remain as
    // branches.
    const test = last[0]?.is === 'run' ? last[0].value : undefined
    const first = this.block()
    const others: Statement[] = []
    // After `else` comes a block or another `if`. Either is a single statement, so a chain of
    // `else if` nests in the second branch.
    if (tokens.skip('else')) this.#statementInto(others)
    const branches: Statement = { is: 'branches', ...(test && { test }), blocks: [first, others] }
    // The block around them limits the variables of the header to the `if` and its branches.
    return setup.length > 0 ? [{ is: 'block', body: [...setup, branches] }] : [branches]
  }

  #for(): Statement[] {
    const tokens = this.#tokens
    tokens.next()
    const isHeader = this.#isHeader
    this.#isHeader = true
    // `for range orders {` and `for {` have nothing before the keyword or the block.
    const before = tokens.is('range') || tokens.is('{') ? [] : this.#simple()
    if (tokens.skip('range')) {
      const over = this.#expression()
      this.#isHeader = isHeader
      // In `for _, order := range orders`, `_` gives no key and `order` becomes the item. The
      // assignments have no value, as `#simple` stops at `range`.
      const [key, item] = before.map((each): Target | undefined =>
        each.is === 'assign' && !isIgnored(each.to) ? each.to : undefined,
      )
      return [{ is: 'loop', ...(key && { key }), ...(item && { item }), over, body: this.block() }]
    }
    // Reads the condition and the step of `for i := 0; i < 10; i++` without keeping them.
    this.#header()
    this.#isHeader = isHeader
    const loop: Statement = { is: 'loop', body: this.block() }
    // Only the first assignment of the header survives, in a block around the loop. A condition,
    // as in `for i < 10 {`, is dropped.
    return before[0]?.is === 'assign' ? [{ is: 'block', body: [...before, loop] }] : [loop]
  }

  #switch(): Statement[] {
    const tokens = this.#tokens
    const isSelect = tokens.is('select')
    tokens.next()
    const { setup, last } = this.#header()
    // Without a block the switch is still being written, and only the statements before the value
    // are kept.
    if (!tokens.skip('{')) return setup
    const cases: { values: Expression[]; body: Statement[] }[] = []
    while (!tokens.is('}') && tokens.kind !== 'end') {
      if (tokens.skip('case')) {
        // `case orders := <-channel:`
        const values = this.#expressions()
        // In a `select`, the received value after the sign is read and dropped.
        if (tokens.skip(':=') || tokens.skip('=') || tokens.skip('<-')) this.#expressions()
        tokens.skip(':')
        cases.push({ values, body: [] })
      } else if (tokens.skip('default')) {
        tokens.skip(':')
        cases.push({ values: [], body: [] })
      } else this.#statementInto(cases.at(-1)?.body ?? [])
    }
    tokens.next()
    // `switch order := value.(type) {`
    const bound = last.filter((each) => each.is === 'assign')
    // A `switch` without a value leaves this undefined, and `switchOn` then has just the cases to
    // go by.
    const value = last[0]?.is === 'run' ? last[0].value : undefined
    const branches: Statement[] =
      isSelect || bound.length > 0
        ? [{ is: 'branches', blocks: cases.map(({ body }) => body) }]
        : switchOn(value, cases)
    return [{ is: 'block', body: [...setup, ...bound, ...branches] }]
  }

  /** Parses `limit, offset int = 10, 0`. */
  #variables(): Statement[] {
    const tokens = this.#tokens
    const names: Expression[] = []
    while (tokens.kind === 'name') {
      names.push(this.#name())
      if (!tokens.skip(',')) break
    }
    // Whether something follows the names on the same line, which is then a type or `=`.
    const isNext = !tokens.isFirst && !tokens.is(')') && !tokens.is(';') && tokens.kind !== 'end'
    const type = isNext && !tokens.is('=') ? this.#type() : undefined
    if (!tokens.isFirst && tokens.skip('=')) return assigned(names, this.#expressions(), true)
    // A name with neither a type nor a value, like the later names in a `const` group with `iota`,
    // gives no statement.
    return type ? names.map((to) => ({ is: 'assign', to, declares: true, type: type.code })) : []
  }

  #name(): Expression & { is: 'name' } {
    const { value, from } = this.#tokens
    this.#tokens.next()
    return { ...this.#span(from), is: 'name', name: value }
  }

  #expressions(): Expression[] {
    const all = [this.#expression()]
    while (this.#tokens.skip(',')) all.push(this.#expression())
    return all
  }

  #expression(above = 0): Expression {
    const tokens = this.#tokens
    const { from } = tokens
    // Steps over one token and returns an unknown value, so the callers still move forward.
    if (this.#depth > MOST_DEPTH) {
      tokens.next()
      return this.#other(from)
    }
    this.#depth++
    let left = this.#unary()
    for (;;) {
      const { value } = tokens
      // An operator at the start of a line doesn't continue the expression, as Go ends the
      // statement at the line break.
      const precedence = tokens.kind === 'sign' && !tokens.isFirst ? (PRECEDENCE[value] ?? 0) : 0
      // In `a + b * c`, the right side of `+` is read with 4 as the limit, so `*` with 5 joins it.
      // In `a - b - c`, the second `-` also has 4 and stops the right side, which groups the code
      // as `(a - b) - c`.
      if (precedence <= above) break
      tokens.next()
      left = this.#operation(value, left, this.#expression(precedence), from)
    }
    this.#depth--
    return left
  }

  #operation(operator: string, left: Expression, right: Expression, from: number): Expression {
    const parts = [left, right]
    const has = (test: (value: unknown) => boolean) => parts.some((part) => part.is === 'constant' && test(part.value))
    // `index + 1` is as unknown as `index`.
    if (operator === '+')
      return has((value) => typeof value === 'number') ? left : { ...this.#span(from), is: 'joined', parts }
    // A part of the application that one caller leaves out still has routes: `if orders != nil {`.
    const mayBeSet = operator === '!=' && has((value) => value === null)
    // Without a known operator the result is an `other` expression. That includes any comparison
    // `!=` with `nil`, so neither branch is ruled out by it.
    const known = mayBeSet ? undefined : OPERATORS[operator]
    return known ? { ...this.#span(from), is: 'operation', operator: known, parts } : this.#other(from, parts)
  }

  #unary(): Expression {
    const tokens = this.#tokens
    const { from, value, kind } = tokens
    if (kind !== 'sign' || !UNARY.has(value)) return this.#after(this.#operand())
    tokens.next()
    if (++this.#depth > MOST_DEPTH) tokens.next()
    const operand = this.#depth > MOST_DEPTH ? this.#other(from) : this.#unary()
    this.#depth--
    return value === '!' ? { ...this.#span(from), is: 'operation', operator: '!', parts: [operand] } : operand
  }

  #operand(): Expression {
    const tokens = this.#tokens
    const { from, value, kind } = tokens
    if (kind === 'string' || kind === 'number') {
      tokens.next()
      // A character such as `'a'` is a number in Go and not text, so its value is left unknown.
      if (value.startsWith("'")) return this.#other(from)
      // Digits may be grouped in Go: `1_000` becomes 1000.
      const known = kind === 'string' ? unquoted(value) : Number(value.replaceAll('_', ''))
      return { ...this.#span(from), is: 'constant', value: known }
    }
    if (value === '(') return this.#inside(() => this.#expression(), ')')
    if (value === 'func') {
      // The parser is at `func`, so the function counts as a literal without a name.
      const code = this.function()
      return { ...this.#span(from), is: 'function', code }
    }
    if (value === 'nil' || value === 'true' || value === 'false') {
      tokens.next()
      return { ...this.#span(from), is: 'constant', value: value === 'nil' ? null : value === 'true' }
    }
    if (/^(?:\[|map|struct|interface|chan)$/.test(value)) {
      const type = this.#type()
      // `[]byte(text)`
      if (type.is === 'list' && tokens.is('(')) return this.#inside(() => this.#expression(), ')')
      // `[]Order{first}` is a literal, while the type in `make([]Order, 0)` is a value of its own.
      return type.is !== 'other' && tokens.is('{') && !tokens.isFirst ? this.#literal(type, from) : type.code
    }
    if (kind === 'name') return this.#name()
    // Takes no token, so the loops around this have to move on by themselves.
    return this.#other(from)
  }

  /** Parses code in brackets. */
  #inside<T>(parse: () => T, end: string): T {
    const tokens = this.#tokens
    const isHeader = this.#isHeader
    // In brackets a brace can start a literal even within a header, as in `if has(Order{Id: 1})
    // {`.
    this.#isHeader = false
    tokens.next()
    const found = parse()
    // Skips what `parse` left over, but stops at `}`, so that an unclosed bracket doesn't swallow
    // the code after the block.
    while (!tokens.is(end) && !tokens.is('}') && tokens.kind !== 'end') tokens.next()
    this.#isHeader = isHeader
    tokens.skip(end)
    return found
  }

  /** Parses the members, indexes and arguments after an expression. */
  #after(operand: Expression): Expression {
    const tokens = this.#tokens
    // The operand has its position in the file, while `#span` expects one in the text and adds
    // `#from` again.
    const from = operand.from - this.#from
    let value = operand
    while (!tokens.isFirst && tokens.kind === 'sign') {
      if (tokens.skip('.')) {
        if (tokens.is('(')) {
          // `value.(http.Handler)`
          this.#inside(() => (tokens.is('type') ? tokens.next() : this.#type()), ')')
          // The assertion is dropped, so the value before it goes on as it is.
          continue
        }
        // A name on the line after the dot only continues the chain if `isIndentedBelow` accepts
        // it. Otherwise the dot counts as unfinished, and the name starts the next statement.
        if (tokens.isFirst && !isIndentedBelow(tokens.text, from, tokens.from)) break
        const name = tokens.value
        tokens.next()
        value = { ...this.#span(from), is: 'member', of: value, name }
      } else if (tokens.is('(')) {
        const given = this.#inside(() => this.#arguments(), ')')
        value = { ...this.#span(from), is: 'call', callee: value, given }
      } else if (tokens.is('[')) value = this.#index(value, from)
      else if (tokens.is('{') && !this.#isHeader && isTypeName(value))
        value = this.#literal({ code: value, is: 'named' }, from)
      else break
    }
    return value
  }

  #arguments(): Argument[] {
    const tokens = this.#tokens
    const given: Argument[] = []
    while (!tokens.is(')') && tokens.kind !== 'end') {
      const { from } = tokens
      const value = this.#expression()
      // `append(all, routes...)` passes `routes` as a spread argument.
      given.push({ value: tokens.skip('...') ? { ...value, is: 'spread', of: value } : value })
      if (!tokens.skip(',') || tokens.from === from) break
    }
    return given
  }

  /** Parses `orders[id]`, `orders[1:]` and `Register[Order]`. */
  #index(of: Expression, from: number): Expression {
    const tokens = this.#tokens
    const key = this.#inside(() => {
      const first = tokens.is(':') ? undefined : this.#expression()
      if (tokens.is(']')) return first
      while (tokens.skip(':') || tokens.skip(',')) if (!tokens.is(']') && !tokens.is(':')) this.#expression()
      return undefined
    }, ']')
    // Without a single key the expression itself is returned: `orders[1:]` stands for `orders`.
    // `orders[id]` and `Register[Order]` can't be told apart here, so both become an item.
    return key ? { ...this.#span(from), is: 'item', of, key } : of
  }

  #literal(type: Type | undefined, from: number): Expression {
    const tokens = this.#tokens
    // Literals within lists and maps may leave out their type. In `[]Order{{Id: 1}}`, the inner
    // braces get `Order` from here.
    const item = type?.is === 'list' || type?.is === 'map' ? type.item : undefined
    const element = () => (tokens.is('{') ? this.#literal(item, tokens.from) : this.#expression())
    const entries: Entry[] = []
    this.#depth++
    const isHeader = this.#isHeader
    this.#isHeader = false
    tokens.next()
    while (!tokens.is('}') && tokens.kind !== 'end') {
      const start = tokens.from
      if (this.#depth > MOST_DEPTH) {
        tokens.next()
        continue
      }
      const first = element()
      const isKey = tokens.skip(':')
      const value = isKey ? element() : first
      // In `Order{Id: 1}`, `Id` names a field and becomes the constant text `Id`. In a map or a
      // list, a name before the colon is a variable, so it stays an expression.
      const isField = first.is === 'name' && type?.is !== 'map' && type?.is !== 'list'
      const key: Expression = isField ? { from: first.from, to: first.to, is: 'constant', value: first.name } : first
      entries.push({ ...this.#span(start), ...(isKey && { key }), value })
      tokens.skip(',')
      if (tokens.from === start) tokens.next()
    }
    this.#isHeader = isHeader
    this.#depth--
    tokens.next()
    const span = this.#span(from)
    // Lists keep their items in the order of the code and drop any index given as a key.
    if (type?.is === 'list')
      return { ...span, is: 'list', items: entries.map(({ value }) => value), ...(item && { type: item.code }) }
    // A map has no type in the result, which sets it apart from a record of a named type.
    return { ...span, is: 'record', entries, ...(type && type.is !== 'map' && { type: type.code }) }
  }

  #type(): Type {
    const tokens = this.#tokens
    const { from, value } = tokens
    if (++this.#depth > MOST_DEPTH) {
      tokens.next()
      this.#depth--
      return { code: this.#other(from), is: 'other' }
    }
    const found = this.#typeAt(value, from)
    this.#depth--
    return found
  }

  #typeAt(value: string, from: number): Type {
    const tokens = this.#tokens
    switch (value) {
      case '*':
      case '...':
        tokens.next()
        return this.#type()
      case '(':
        return this.#inside(() => this.#type(), ')')
      case '[':
      case 'map': {
        if (value === 'map') tokens.next()
        // Steps over the key type of a map, or the length of an array.
        this.#skipBrackets()
        const item = this.#type()
        // The type of a map is unknown to the interpreter, and only the parser uses the item type,
        // for literals within it. A list type is passed on as an empty list that carries its item
        // type.
        if (value === 'map') return { code: this.#other(from), is: 'map', item }
        return { code: { ...this.#span(from), is: 'list', items: [], type: item.code }, is: 'list', item }
      }
      case 'struct': {
        // A struct without a name counts as `named`, so that braces after it are read as a literal
        // with fields.
        const code = this.#struct('', from)
        return { code: { ...this.#span(from), is: 'class', code }, is: 'named' }
      }
      case 'interface':
        tokens.next()
        if (tokens.is('{')) tokens.skipBlock()
        return { code: this.#other(from), is: 'other' }
      case 'func':
        tokens.next()
        // Parameters and results of a function type are read only to find its end.
        if (tokens.is('(')) this.#parameters()
        this.#functionResults()
        return { code: this.#other(from), is: 'other' }
      case 'chan':
      case '<-':
        tokens.next()
        // Covers `chan Order`, `chan<- Order` and `<-chan Order`.
        tokens.skip('<-')
        tokens.skip('chan')
        this.#type()
        return { code: this.#other(from), is: 'other' }
    }
    if (tokens.kind !== 'name') return { code: this.#other(from), is: 'other' }
    // Brackets are type arguments only if they directly follow the name, as in `Store[Order]`. In
    // `orders []Order` the space shows that `orders` is a name and a type follows.
    let code: Expression = this.#name()
    if (!tokens.isFirst && tokens.skip('.')) {
      const name = tokens.value
      tokens.next()
      code = { ...this.#span(from), is: 'member', of: code, name }
    }
    // `Store[Order]`
    if (tokens.is('[') && tokens.from === tokens.last) this.#skipBrackets()
    return { code, is: 'named' }
  }

  #skipBrackets(): void {
    const tokens = this.#tokens
    let depth = 0
    // Takes at least one token, even if the code has no bracket here. Inner brackets, as in
    // `[Store[Order]]`, are counted so that the outer one ends the loop.
    do {
      if (tokens.is('[')) depth++
      else if (tokens.is(']')) depth--
      tokens.next()
    } while (depth > 0 && tokens.kind !== 'end')
  }

  #functionResults(): Parameter[] {
    const tokens = this.#tokens
    if (tokens.isFirst) return []
    if (tokens.is('(')) return this.#parameters()
    const isType = tokens.kind === 'name' || /^(?:[*[]|<-)$/.test(tokens.value)
    // The name `_` marks a result without a name, which the constructor then leaves out.
    return isType ? [parameter({ from: 0, to: 0, is: 'name', name: '_' }, this.#type(), false)] : []
  }

  #parameters(): Parameter[] {
    const tokens = this.#tokens
    const found: { name?: Expression; type?: Type; isRest: boolean }[] = []
    this.#inside(() => {
      while (!tokens.is(')') && tokens.kind !== 'end') {
        const { from } = tokens
        // Whether the first word is a name or a type only shows later, so it is read as a type in
        // either case.
        const first = tokens.is('...') ? undefined : this.#type()
        const isRest = tokens.is('...')
        // If anything but a comma or the closing bracket follows, the first word was a name and
        // this is its type.
        const isNamed = !tokens.is(',') && !tokens.is(')')
        const type = isNamed ? this.#type() : undefined
        found.push(isNamed && first ? { name: first.code, type: type!, isRest } : { type: type ?? first!, isRest })
        if (!tokens.skip(',') || tokens.from === from) break
      }
    }, ')')
    // In `(int, error)` no entry has a name, so all of them are types.
    if (!found.some(({ name }) => name))
      return found.map(({ type, isRest }) => parameter({ from: 0, to: 0, is: 'name', name: '_' }, type, isRest))
    // Going backwards over `limit, offset int`, `offset` comes first with the type `int`. `limit`
    // was taken for a type, so it now becomes a name and gets the type of `offset`.
    let last: (typeof found)[number] | undefined
    const all: Parameter[] = []
    // `limit, offset int`
    for (const each of found.toReversed()) {
      if (each.name) last = each
      all.unshift(parameter(each.name ?? each.type!.code, last?.type, !!last?.isRest))
    }
    return all
  }

  #class(): ClassCode {
    const tokens = this.#tokens
    const { from, value } = tokens
    tokens.next()
    // `type Store[T any] struct`, but `type Orders []Order`
    if (tokens.is('[') && /^\[\s*\w+\s+[^\]\s]/.test(tokens.text.slice(tokens.from, tokens.from + 200)))
      this.#skipBrackets()
    // An alias such as `type Orders = shop.Orders` is treated like a type of its own.
    tokens.skip('=')
    if (tokens.is('struct')) return this.#struct(value, from)
    const isInterface = tokens.is('interface')
    const type = this.#type()
    // A type that isn't a struct has its underlying type as its only base: `type Orders []Order`
    // has the list. Interfaces have no base and no methods here.
    return {
      ...this.#span(from),
      name: value,
      bases: isInterface ? [] : [type.code],
      fields: new Map(),
      methods: [],
      ...(isInterface && { isInterface }),
    }
  }

  #struct(name: string, from: number): ClassCode {
    const tokens = this.#tokens
    const fields = new Map<string, Expression>()
    const embedded: string[] = []
    const tags = new Map<string, string>()
    tokens.next()
    tokens.skip('{')
    while (!tokens.is('}') && tokens.kind !== 'end') {
      const start = tokens.from
      // An embedded type and a field name look alike at first, so both are read as a type.
      const first = this.#type()
      const names = [first.code]
      while (tokens.skip(',')) names.push(this.#name())
      // With nothing but a tag after it on its line, the first word is an embedded type and not
      // the name of a field.
      const isEmbedded = tokens.isFirst || tokens.kind === 'string' || tokens.is('}') || tokens.is(';')
      const { code } = isEmbedded ? first : this.#type()
      // `gin.Context`, `Id, parentId string`
      const own =
        code.is === 'member' && isEmbedded
          ? [code.name]
          : names.flatMap((each) => (each.is === 'name' ? each.name : []))
      // In `Id, parentId string`, both fields get the same type.
      for (const each of own) fields.set(each, code)
      if (isEmbedded) embedded.push(...own)
      if (tokens.kind === 'string') {
        const tag = unquoted(tokens.value)
        // Other tags, such as those for JSON, are only kept for embedded types, which keeps the
        // map small.
        if (isEmbedded || /default:"/i.test(tag)) for (const each of own) tags.set(each, tag)
        tokens.next()
      }
      tokens.skip(';')
      if (tokens.from === start) tokens.next()
    }
    tokens.next()
    const own = { ...(embedded.length > 0 && { embedded }), ...(tags.size > 0 && { tags }) }
    return { ...this.#span(from), name, bases: [], fields, ...own, methods: [] }
  }
}

const parameter = (to: Expression, type: Type | undefined, isRest: boolean): Parameter => ({
  to,
  ...(type && { type: type.code }),
  ...(isRest && { isRest }),
})

const isIgnored = (to: Target) => to.is === 'name' && to.name === '_'

/** `orders`, `shop.Order` or `Store[Order]` */
const isTypeName = (code: Expression): boolean =>
  code.is === 'name' || ((code.is === 'member' || code.is === 'item') && isTypeName(code.of))

function assigned(targets: readonly Expression[], values: readonly Expression[], declares: boolean): Statement[] {
  const declared = declares && ({ declares } as const)
  const [first] = values
  // `orders, err := load()` stays one assignment that takes the call's result apart. An ignored
  // name leaves a gap instead of being removed, so the others keep their positions.
  if (targets.length > 1 && values.length === 1 && first)
    return [
      {
        is: 'assign',
        to: { is: 'items', items: targets.map((to) => (isIgnored(to) ? undefined : to)) },
        value: first,
        ...declared,
      },
    ]
  return targets.flatMap((to, index): Statement[] => {
    const value = values[index]
    // A name without a matching value gets no assignment.
    if (!value) return []
    // `_ = register(r)` assigns nothing, but the call still has to run, as it may add routes.
    return isIgnored(to) ? [{ is: 'run', value }] : [{ is: 'assign', to, value, ...declared }]
  })
}

/**
 * Text in backticks is raw and only loses its delimiters. In other text `\"`, `\\` and `\/` lose
 * the backslash, while an escape such as `\n` stays as two characters.
 */
const unquoted = (text: string) =>
  text.startsWith('`') ? text.slice(1, -1) : text.slice(1, -1).replace(/\\(["\\/])/g, '$1')
