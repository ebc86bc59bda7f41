/*
 * Turns the tokens supplied by the base `TypeParser` into the `Expression` tree that the rest of
 * the program works on. `expression()` descends through assignments and choices, binary operators,
 * prefixes and chains of members and calls down to single operands; all levels share one reading
 * position, so each must stop exactly where its caller goes on. Statements and classes come from a
 * subclass through two abstract methods, and bodies in braces are skipped at first and read on
 * demand. Code without a counterpart in the tree becomes an `other` expression instead of an
 * error. `asTest` and `targetOf` reshape finished expressions into conditions and assignment
 * targets.
 */
import { once } from '../../../../common/once.ts'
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
import { TypeParser } from './types.ts'

/**
 * A higher number binds more strongly. Numbers start at 1, because `#binary(0)` has to accept each
 * operator and treats a missing or zero power as the end of the expression. `>=` and `>>` have no
 * entry, since `#binary` meets their first `>` as a token of its own.
 */
const POWERS = new Map([
  ['??', 1],
  ['||', 1],
  ['&&', 2],
  ['|', 3],
  ['^', 3],
  ['&', 3],
  ...['==', '!=', '===', '!=='].map((sign) => [sign, 4] as const),
  ...['<', '>', '<=', 'instanceof', 'in', 'as', 'satisfies'].map((sign) => [sign, 5] as const),
  ['<<', 6],
  ['+', 8],
  ['-', 8],
  ...['*', '/', '%'].map((sign) => [sign, 9] as const),
  ['**', 10],
])
/**
 * Loose and strict comparisons share one operator. Signs of `POWERS` that are neither here nor
 * handled before the lookup in `operation` end up as `other`, with both sides kept as parts.
 */
const OPERATORS: Readonly<Record<string, Operator>> = {
  '==': '==',
  '===': '==',
  '!=': '!=',
  '!==': '!=',
  '-': '-',
  in: 'in',
}
/**
 * Has to match the whole token, so comparisons such as `==`, `<=` and `!=` are not taken for
 * assignments.
 */
const ASSIGNS = /^(?:[-+*/%&|^]|\*\*|&&|\|\||\?\?|<<)?=$/
/**
 * These words may also be ordinary names, so a match alone proves nothing: `parameters()` also
 * checks what follows the word.
 */
export const MODIFIERS =
  /^(?:public|private|protected|readonly|override|static|abstract|declare|async|get|set|accessor)$/
/** `(` of an arrow function: `()`, `({ id }) =>`, `(id, …`, `(id: number`, `(id?: number`, `(id = 1` */
const PARAMETERS =
  /\(\s*(?:\)|[@{[]|\.\.\.|\/[/*]|[\w$]+\s*(?:[,):]|=(?![=>])|\?\s*[,):])|(?:public|private|protected|readonly)\s)/y

/**
 * Stands for code that has no value here. In a list it also marks a hole, which `targetOf` turns
 * into undefined so that later items keep their positions.
 */
export const nothing = ({ from, to }: Span): Expression => ({ from, to, is: 'other', parts: [] })

/** Translates expressions. */
export abstract class ExpressionParser extends TypeParser {
  /** Whether a colon belongs to the code around the expression: `test ? first : second`. */
  #isBeforeColon = false

  /** Translates the statements in braces. */
  protected abstract statementsIn(span: Span): Statement[]
  /** Reads a class from its name on. */
  protected abstract classCode(from: number, decorators: readonly Expression[]): ClassCode

  /**
   * The flag holds for one expression and is put back afterwards. Code in brackets calls this
   * without an argument and so starts with false, even inside the first option of a choice.
   */
  expression(isBeforeColon = false): Expression {
    const outer = this.#isBeforeColon
    this.#isBeforeColon = isBeforeColon
    const found = this.#assigned()
    this.#isBeforeColon = outer
    return found
  }

  /** Reads several expressions with commas between them. */
  protected sequence(): Expression[] {
    const all = [this.expression()]
    while (this.skip(',')) all.push(this.expression())
    return all
  }

  #assigned(): Expression {
    const { from } = this
    // Zero lets `#binary` take operators of all powers, so the test of a choice or the left side
    // of an assignment is complete here.
    const left = this.#binary(0)
    if (this.skip('?')) {
      const first = this.expression(true)
      this.skip(':')
      // The second option inherits the flag: in `a ? b ? c : (d) : e`, the `(d)` is still followed
      // by a colon of the outer choice.
      const second = this.expression(this.#isBeforeColon)
      return { from, to: this.last, is: 'choice', test: asTest(left), options: [first, second] }
    }
    if (this.kind !== 'sign' || !ASSIGNS.test(this.token)) return left
    // Must be noted before `next()` replaces the token. `path += '/id'` becomes an assignment of
    // `path` joined with `'/id'`; other compound signs keep just the right side as the value.
    const isSum = this.token === '+='
    this.next()
    // Going back to `expression` makes `a = b = c` group to the right, with `b = c` as the value
    // of `a`.
    const value = this.expression(this.#isBeforeColon)
    const span = { from, to: this.last }
    return {
      ...span,
      is: 'assigned',
      target: targetOf(left),
      value: isSum ? { ...span, is: 'joined', parts: [left, value] } : value,
    }
  }

  /** Reads operators that bind more strongly than `least`. */
  #binary(least: number): Expression {
    const { from } = this
    let left = this.#unary()
    // Collects the parts of successive `+` signs, so `a + b + c` is one `joined` with three parts
    // rather than two nested ones.
    let sum: Expression[] | undefined
    for (;;) {
      const { token } = this
      const power = this.kind === 'string' ? undefined : POWERS.get(token)
      // In `a + b * c`, `+` has power 8 and its right side is read with `least` 8; `*` has 9 and
      // is taken there. In `a - b - c` the second `-` has 8 again, so the inner call returns and
      // the signs group to the left.
      if (!power || power <= least) return left
      if (token === 'as' || token === 'satisfies') {
        // TypeScript accepts `as` and `satisfies` as operators only on the same line; on a new
        // line the word begins other code.
        if (this.isOnNewLine) return left
        this.next()
        // The type is read just to get past it, and `left` stays as it was.
        this.type()
        continue
      }
      this.next()
      // `>=`, `>>`
      if (token === '>') while (this.last === this.from && /^[>=]/.test(this.token)) this.next()
      const right = this.#binary(power)
      const span = { from, to: this.last }
      if (token === '+') {
        if (sum) sum.push(right)
        else sum = [left, right]
        left = { ...span, is: 'joined', parts: sum }
      } else {
        // Another operator ends the running sum. In `a + b - c + d` the last `+` starts a new list
        // with the whole difference as its first part.
        sum = undefined
        left = operation(span, token, left, right)
      }
    }
  }

  #unary(): Expression {
    const signs: { from: number; token: string }[] = []
    // Words count as prefixes unless `,`, `:`, `=` or `)` follows, as then they are plain names:
    // `(await, id)`.
    const isPrefix = () =>
      this.kind === 'sign'
        ? /^(?:[-+!~]|\+\+|--)$/.test(this.token)
        : this.kind === 'name' &&
          /^(?:typeof|void|delete|await|yield)$/.test(this.token) &&
          !/^[,:=)]/.test(this.peek())
    while (isPrefix()) {
      signs.push({ from: this.from, token: this.token })
      this.next()
      if (signs.at(-1)!.token === 'yield') this.skip('*')
    }
    // The prefixes apply from the innermost outwards: `!await load()` marks the call as awaited
    // and then negates it. `#chain()` is an argument and so runs before the callback, which is why
    // `this.last` is already the end of the operand.
    return signs.reduceRight((value, { from, token }) => prefixed({ from, to: this.last }, token, value), this.#chain())
  }

  /** Reads a value with its members and calls. */
  #chain(): Expression {
    // Kept for all steps, so each link spans from the start of the chain: in
    // `app.route('/a').get(list)` the outer call begins at `app` as well.
    const { from } = this
    let value = this.#operand()
    // Each round wraps `value` in one more link. `!`, `++`, `--` and type arguments are passed
    // over and leave no trace in the result.
    for (;;) {
      const { token, kind } = this
      if (kind === 'template') {
        // A tagged template is a call with the template as its one argument.
        const given = [{ value: this.#template() }]
        value = { from, to: this.last, is: 'call', callee: value, given }
        continue
      }
      if (kind !== 'sign') return value
      if (token === '.' || token === '?.') {
        this.next()
        // In `list?.(id)` and `items?.[0]` no name follows, so the next round reads the bracket as
        // a usual call or item.
        if (/^[([`]/.test(this.token)) continue
        // Keeps an unfinished `app.` from swallowing the first word of the next statement. The dot
        // is already passed, and the chain ends before that word.
        if (this.isOnNewLine && !isIndentedBelow(this.text, from, this.from)) return value
        value = { from, to: this.to, is: 'member', of: value, name: this.token }
        this.next()
      } else if (token === '(') {
        this.next()
        const given = this.#items(')').map((each): Argument => ({ value: each }))
        value = { from, to: this.last, is: 'call', callee: value, given }
      } else if (token === '[') {
        this.next()
        // Of several expressions with commas between them, the last one gives the value.
        const key = this.sequence().at(-1)!
        this.close(']')
        value = { from, to: this.last, is: 'item', of: value, key }
      } else if ((token === '!' || token === '++' || token === '--') && !this.isOnNewLine) this.next()
      else if (token !== '<' || !this.typeArguments()) return value
    }
  }

  /** Reads a name or a pattern that is assigned to. */
  protected target = (): Expression => this.#chain()

  /** Reads the class that another one extends. */
  protected base = (): Expression => this.#chain()

  #operand(): Expression {
    const { from, to, token, kind } = this
    if (kind === 'template') return this.#template()
    if (kind === 'name') return this.#named()
    if (kind === 'sign') {
      if (token === '(') return this.#isArrow() ? this.#arrow(from) : this.#inParentheses()
      if (token === '[' || token === '{') {
        this.next()
        // The order of these properties matters: `#entries()` moves the position, and `this.last`
        // is the closing brace only after that. The same holds for the lists and classes below.
        if (token === '{') return { is: 'record', entries: this.#entries(), from, to: this.last }
        return { is: 'list', items: this.#items(']'), from, to: this.last }
      }
      if (token === '/' || token === '/=') return this.#pattern()
      if (token === '<') return this.#element()
      if (token === '@') {
        const decorators = this.decorators()
        this.skip('class')
        return { is: 'class', code: this.classCode(from, decorators), from, to: this.last }
      }
      // Leave what ends the code around it.
      if (!/^[)\]},;:]?$/.test(token)) this.next()
      // Reached by any sign that can't begin a value. At a closing sign, a separator or the end of
      // the text nothing has been consumed, so a loop that calls this must check for progress
      // itself.
      return nothing({ from, to: from })
    }
    this.next()
    // `1_000n` becomes 1000, without the separator and the suffix of a bigint.
    const value = kind === 'string' ? unquoted(token) : Number(token.replace(/_|n$/g, ''))
    return { from, to, is: 'constant', value }
  }

  #named(): Expression {
    const { from, token, to } = this
    this.next()
    const name: Expression = { from, to, is: 'name', name: token }
    // The single parameter of `id => …` has no parentheses and so never passes through
    // `parameters()`.
    if (this.skip('=>')) return this.#arrowValue({ from, name: '', parameters: [{ to: name }] })
    switch (token) {
      case 'true':
      case 'false':
        return { from, to, is: 'constant', value: token === 'true' }
      case 'null':
        return { from, to, is: 'constant', value: null }
      case 'function':
        return this.functionValue(from)
      case 'class':
        return { is: 'class', code: this.classCode(from, []), from, to: this.last }
      // `async` can be a modifier or a name. `async id => …` is read as the function after it,
      // with `from` moved back to the modifier; for `async(tasks)` the name is returned and
      // `#chain` reads the call.
      case 'async':
        if (this.isOnNewLine) return name
        if (this.skip('function')) return this.functionValue(from)
        if (this.kind === 'name') return { ...this.#named(), from }
        return this.token === '<' || (this.token === '(' && this.#isArrow()) ? this.#arrow(from) : name
      case 'new':
        return this.#new(from)
      case 'import':
        // For `import('./orders.ts')` the word is returned as a name, and `#chain` makes a call of
        // it.
        if (!this.skip('.')) return name
        this.next()
        return { from, to: this.last, is: 'name', name: 'import.meta' }
      default:
        return name
    }
  }

  #new(from: number): Expression {
    // `new.target`
    if (this.skip('.')) return { ...this.#named(), from }
    const { from: start } = this
    // Doesn't use `#chain`, as that would take the arguments of `new` for a plain call. In `new
    // Hono().get(…)` this method ends after `()`, and the `#chain` around it reads `.get`.
    let callee = this.#operand()
    while (this.token === '.' || this.token === '[') {
      if (this.skip('.')) {
        callee = { from: start, to: this.to, is: 'member', of: callee, name: this.token }
        this.next()
      } else {
        this.next()
        callee = { from: start, to: this.to, is: 'item', of: callee, key: this.expression() }
        this.close(']')
      }
    }
    if (this.token === '<') this.typeArguments()
    // `new Map` without parentheses is valid and has no arguments.
    const given = this.skip('(') ? this.#items(')').map((value): Argument => ({ value })) : []
    return { from, to: this.last, is: 'call', callee, given, isNew: true }
  }

  #inParentheses(): Expression {
    const { from } = this
    this.next()
    const value = this.sequence().at(-1)!
    this.close(')')
    // No node stands for the parentheses; the inner value is copied with a span that includes
    // them.
    return { ...value, from, to: this.last }
  }

  /** Whether the current parenthesis opens the parameters of a function. */
  #isArrow(): boolean {
    // The pattern is sticky and shared, so the index has to be set before each test. This quick
    // look spares most other parentheses the search for their closing bracket.
    PARAMETERS.lastIndex = this.from
    if (!PARAMETERS.test(this.text)) return false
    const after = this.codeAfter(this.endOfBrackets(this.from))
    // A colon may start the type of the result, as in `(id): string => id`. In `test ? (id) :
    // other` it belongs to the choice, which the flag tells.
    return this.text.startsWith('=>', after) || (this.text[after] === ':' && !this.#isBeforeColon)
  }

  #arrow(from: number): Expression {
    this.typeParameters()
    const parameters = this.parameters()
    const result = this.annotation()
    this.skip('=>')
    return this.#arrowValue({ from, name: '', parameters, ...(result && { result }) })
  }

  /**
   * `from` may lie before the parameters, as with `async`. A value without braces is read at once,
   * since only reading it shows where it ends, and becomes a body with a single `return`.
   */
  #arrowValue(code: Omit<FunctionCode, 'to' | 'body'>): Expression {
    const { from } = code
    if (this.token === '{') return { is: 'function', code: this.#withBody(code, []), from, to: this.last }
    const value = this.expression(this.#isBeforeColon)
    const to = this.last
    return { is: 'function', code: { ...code, to, body: () => [{ is: 'return', value }] }, from, to }
  }

  /** Reads a function from its name on. */
  protected functionValue(from: number): Expression {
    const code = this.functionCode(from)
    return { from, to: this.last, is: 'function', code }
  }

  /** Reads a function or a method from its name on, which may be given. */
  protected functionCode(from: number, given?: string): FunctionCode {
    this.skip('*')
    // Methods pass the name they have already read. An empty string counts as given too, so the
    // next token isn't mistaken for a name.
    const name = given ?? (this.kind === 'name' ? this.token : '')
    if (given === undefined && this.kind === 'name') this.next()
    this.typeParameters()
    // Has to come before `parameters()`, as it searches the text from the current position without
    // moving it.
    const own = name === 'constructor' ? this.#propertiesSet() : []
    const parameters = this.parameters()
    const result = this.annotation()
    return this.#withBody({ from, name, parameters, ...(result && { result }) }, own)
  }

  /** Reads the body of a function; a declaration may have none. */
  #withBody(code: Omit<FunctionCode, 'to' | 'body'>, own: readonly Statement[]): FunctionCode {
    // Jumps over the braces and reads the statements when `body()` is called, by their span rather
    // than from the current position. Braces from 10 to 20 give the span 11 to 19. The `own`
    // statements come first, so the code in a constructor finds its properties set.
    const { from } = this
    if (this.token !== '{') return { ...code, to: this.last, body: () => [] }
    const to = this.endOfBrackets(from)
    this.continueAt(to)
    return { ...code, to, body: once(() => [...own, ...this.statementsIn({ from: from + 1, to: to - 1 })]) }
  }

  protected parameters(): Parameter[] {
    const parameters: Parameter[] = []
    if (!this.skip('(')) return parameters
    // The token is empty at the end of the text, which ends the loop if the bracket is never
    // closed.
    while (this.token && this.token !== ')') {
      this.decorators()
      // In `(get: string)` or `(async, id)` the word is the parameter itself, which the following
      // sign shows.
      while (MODIFIERS.test(this.token) && !/^[,):=?]/.test(this.peek())) this.next()
      const isRest = this.skip('...')
      // Patterns are read as records or lists and then converted. `#operand` stops before `=`,
      // which leaves the default value to the code below.
      const to = targetOf(this.#operand())
      this.skip('?')
      const type = this.annotation()
      const otherwise = this.skip('=') ? this.expression() : undefined
      parameters.push({
        to,
        ...(type && { type }),
        ...(otherwise && { otherwise }),
        ...(isRest && { isRest }),
      })
      // Stopping where a comma is missing keeps the loop from spinning on code that it can't read.
      if (!this.skip(',')) break
    }
    this.close(')')
    return parameters
  }

  /** `constructor(private readonly app: App)` sets `this.app`. */
  #propertiesSet(): Statement[] {
    // Without a parenthesis the text is empty, and so is the result.
    const all = this.text.slice(this.from, this.token === '(' ? this.endOfBrackets(this.from) : this.from)
    return Array.from(all.matchAll(PROPERTY), ({ 0: { length }, 1: name = '', index }): Statement => {
      // Matches are counted from the start of the slice. With the parenthesis at 100, `(private
      // app: App)` matches 11 characters at index 1, so `to` is 112 and the name starts at 109.
      const to = this.from + index + length
      const span = { from: to - name.length, to }
      // The text contains no `this` here, so it borrows the span of the parameter's name.
      const self: Expression = { ...span, is: 'name', name: 'this' }
      return { is: 'assign', to: { ...span, is: 'member', of: self, name }, value: { ...span, is: 'name', name } }
    })
  }

  /** Reads `@Get(':id')`. */
  protected decorators(): Expression[] {
    const decorators: Expression[] = []
    while (this.skip('@')) decorators.push(this.#chain())
    return decorators
  }

  /** Reads the items of a list or a call until its last bracket. */
  #items(end: ')' | ']'): Expression[] {
    const items: Expression[] = []
    // The opening bracket has to be passed before the call; the closing one is consumed here.
    while (this.token && this.token !== end) {
      const { from } = this
      // `[, second]`
      if (this.token === ',') items.push(nothing(this))
      else
        items.push(this.skip('...') ? { is: 'spread', of: this.expression(), from, to: this.last } : this.expression())
      // A hole consumes nothing itself, so this comma is what moves the loop on. A comma before
      // the closing bracket adds no item.
      if (!this.skip(',')) break
    }
    this.close(end)
    return items
  }

  #entries(): Entry[] {
    const entries: Entry[] = []
    while (this.token && this.token !== '}') {
      entries.push(this.#entry())
      if (!this.skip(',')) break
    }
    this.close('}')
    return entries
  }

  #entry(): Entry {
    const { from } = this
    if (this.skip('...')) {
      const of = this.expression()
      return { from, to: this.last, value: { is: 'spread', of, from: of.from, to: of.to } }
    }
    // Must be decided before the next line skips the word. In `{ get: 1 }` and `{ get() {} }` it
    // is the key, not a modifier.
    const isProperty = this.token === 'get' && !/^[,:(}=]/.test(this.peek())
    while (/^(?:get|set|async|\*)$/.test(this.token) && !/^[,:(}=]/.test(this.peek())) this.next()
    // Noted before `key()` moves on, as a method and a shorthand entry need them again.
    const { token: name, kind } = this
    const key = this.key()
    if (this.token === '(' || this.token === '<') {
      const code = this.functionCode(from, kind === 'name' ? name : '')
      const span = { from, to: this.last }
      const callee: Expression = { ...span, is: 'function', code: isProperty ? { ...code, isProperty } : code }
      // Reading a getter runs it, so its value is a call without arguments and not the function.
      return { ...span, key, value: isProperty ? { ...span, is: 'call', callee, given: [] } : callee }
    }
    if (this.skip(':')) {
      const value = this.expression()
      return { from, to: this.last, key, value }
    }
    // In `{ id }` the same word is the key, as a constant, and the value, as a name.
    const target: Expression = { from: key.from, to: key.to, is: 'name', name }
    // `({ limit = 10 }) => …`
    if (!this.skip('=')) return { from, to: this.last, key, value: target }
    const value = this.expression()
    // A default in a pattern takes the form of an assignment, which `targetOf` splits again.
    return { from, to: this.last, key, value: { from, to: this.last, is: 'assigned', target, value } }
  }

  /** Reads the name of a property. */
  protected key(): Expression {
    const { from, to, token, kind } = this
    this.next()
    // Names and quoted texts give the same kind of constant, so `{ id: 1 }` and `{ 'id': 1 }` have
    // equal keys. A key in brackets remains an expression.
    if (token !== '[') return { from, to, is: 'constant', value: kind === 'string' ? unquoted(token) : token }
    const key = this.expression()
    this.close(']')
    return key
  }

  #pattern(): Expression {
    const { from } = this
    // If no end is found, just the current token is taken.
    const end = this.endOfPattern(from) ?? this.to
    const source = this.text.slice(from, end)
    this.continueAt(end)
    // Flags contain no slash, so the last one ends the pattern: `/^a$/i` gives `RegExp` the
    // arguments `^a$` and `i`.
    const last = source.lastIndexOf('/')
    const span = { from, to: end }
    const given = [source.slice(1, last), source.slice(last + 1)].map(
      (value): Argument => ({ value: { ...span, is: 'constant', value } }),
    )
    return { ...span, is: 'call', callee: { ...span, is: 'name', name: 'RegExp' }, given }
  }

  /** Reads an element, a function with type parameters, or `<Order>value`. */
  #element(): Expression {
    const { from } = this
    const end = this.endOfElement(from)
    // A whole element is skipped and has no value. Otherwise `<` opens type parameters or a cast,
    // whose type is dropped.
    if (end !== undefined) {
      this.continueAt(end)
      return nothing({ from, to: end })
    }
    this.typeParameters()
    return this.token === '(' && this.#isArrow() ? this.#arrow(from) : this.#unary()
  }

  #template(): Expression {
    const { from, to, text } = this
    const parts: Expression[] = []
    // Leaves out the closing backtick, but doesn't fall before the start if the token is a lone
    // backtick.
    const end = Math.max(from + 1, to - 1)
    for (let at = from + 1; at < end; ) {
      let next = at
      // A backslash takes the next character with it, so an escaped `${` stays text. This may step
      // past `end`, which `Math.min` corrects below.
      while (next < end && !(text[next] === '$' && text[next + 1] === '{')) next += text[next] === '\\' ? 2 : 1
      if (next > at)
        parts.push({ from: at, to: next, is: 'constant', value: unescaped(text.slice(at, Math.min(next, end))) })
      if (next >= end) break
      // The end is found before the reader enters the braces, so the text goes on there wherever
      // the inner expression stops. `/a/${id}/b` gives the text `/a/`, the name `id` and the text
      // `/b`.
      at = this.endOfBrackets(next + 1)
      this.continueAt(next + 2)
      parts.push(this.expression())
    }
    // The inner expressions have moved the reader into the template, so it has to be set behind it
    // again.
    this.continueAt(to)
    const [only] = parts
    // Without parts this is an empty text; a single text stays a plain constant, now with the span
    // of the template.
    if (!only || (parts.length === 1 && only.is === 'constant')) return { is: 'constant', value: '', ...only, from, to }
    return { from, to, is: 'joined', parts }
  }
}

const PROPERTY =
  /(?<=[(,\s])(?:public|private|protected|readonly)\s+(?:(?:override|readonly)\s+)*([\w$]+)(?=\s*[?:,)=])/g

/**
 * `a && b` is a choice between `b` and false with the test `a`, while `a || b` is a choice without
 * a test. `asTest` recognises both by exactly these shapes.
 */
function operation(span: Span, token: string, left: Expression, right: Expression): Expression {
  if (token === '&&') {
    const otherwise: Expression = { ...span, is: 'constant', value: false }
    return { ...span, is: 'choice', test: asTest(left), options: [right, otherwise] }
  }
  if (token === '||' || token === '??') return { ...span, is: 'choice', options: [left, right] }
  const operator = OPERATORS[token]
  const parts = [left, right]
  return operator ? { ...span, is: 'operation', operator, parts } : { ...span, is: 'other', parts }
}

function prefixed(span: Span, token: string, value: Expression): Expression {
  switch (token) {
    case '!':
      return { ...span, is: 'operation', operator: '!', parts: [asTest(value)] }
    case '-':
      // `-1` becomes one constant; the negative of anything else isn't known.
      return value.is === 'constant' ? { ...span, is: 'constant', value: -Number(value.value) } : nothing(span)
    case 'typeof':
      return { ...span, is: 'operation', operator: 'typeof', parts: [value] }
    case 'void':
      // `void start()`
      return value.is === 'call' ? value : { ...span, is: 'constant', value: null }
    case 'await':
      return value.is === 'call' ? { ...value, isAwaited: true } : value
    case 'yield':
    case '+':
      return value
    default:
      return { ...span, is: 'other', parts: [value] }
  }
}

/** Returns an expression whose value is only true or false. */
export function asTest(code: Expression): Expression {
  if (code.is !== 'choice') return code
  const { test, options, from, to } = code
  const [first, second] = options
  // Without a test the choice came from `||` or `??`.
  if (!test) return { from, to, is: 'operation', operator: '||', parts: options.map(asTest) }
  const isBoth = second?.is === 'constant' && second.value === false
  // `a && (b || c)` becomes `&&` of `a` and of `||` with `b` and `c`. Choices with another second
  // option stay as they are.
  return isBoth ? { from, to, is: 'operation', operator: '&&', parts: [test, asTest(first!)] } : code
}

/** Returns the target that an expression stands for: `{ id, ...others }`, `[first, second]`. */
export function targetOf(code: Expression): Target {
  if (code.is === 'list') {
    const items = code.items.map((item) => {
      if (item.is === 'other') return undefined
      return targetOf(item.is === 'spread' ? item.of : item)
    })
    return { is: 'items', items }
  }
  // Of `id = 1` the target is `id`; the default is picked up separately for fields below.
  if (code.is !== 'record') return code.is === 'assigned' ? code.target : code
  const fields: { key: string; to: Target; otherwise?: Expression }[] = []
  let rest: string | undefined
  for (const { key, value } of code.entries) {
    if (value.is === 'spread') rest = value.of.is === 'name' ? value.of.name : undefined
    else if (key?.is === 'constant') {
      // `{ id: userId = 1 }` gives the key `id`, the target `userId` and the default 1.
      const otherwise = value.is === 'assigned' ? value.value : undefined
      fields.push({ key: `${key.value}`, to: targetOf(value), ...(otherwise && { otherwise }) })
    }
  }
  return { is: 'fields', fields, ...(rest !== undefined && { rest }) }
}

/**
 * A backslash before a line break vanishes together with it, `\n` becomes a line break, and other
 * characters just lose their backslash.
 */
const unescaped = (text: string) =>
  text.replace(/\\(?:\r?\n|(.))/gs, (_, letter: string = '') => (letter === 'n' ? '\n' : letter))

export const unquoted = (text: string) => unescaped(text.slice(1, -1))
