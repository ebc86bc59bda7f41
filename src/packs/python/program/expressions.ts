import type { Argument, Entry, Expression, Operator, Parameter, Span, Statement, Target } from '../../program/code.ts'
import { Tokens } from './tokens.ts'

/** The tokens after which no further item of a list follows. */
const CLOSES = new Set(['', ')', ']', '}', ':', '=', ';', 'in'])
/** Names that start no expression. */
const KEYWORDS = new Set(
  'and as async class def elif else except finally for from if import in is or return while with'.split(' '),
)

const NOT = 3
const COMPARES = 4
const SUM = 9
const POWERS = new Map([
  ['or', 1],
  ['and', 2],
  ...['in', 'not', 'is', '==', '!=', '<', '>', '<=', '>=', '<>'].map((sign) => [sign, COMPARES] as const),
  ['|', 5],
  ['^', 6],
  ['&', 7],
  ['<<', 8],
  ['>>', 8],
  ['+', SUM],
  ['-', SUM],
  ...['*', '/', '//', '%', '@'].map((sign) => [sign, 10] as const),
  ['**', 12],
])

// Deeper code would exceed the stack.
const MOST_LEVELS = 200
const LONGEST_CHAIN = 1000

/** Translates the expressions in a part of a text. After code that it doesn't know, it ignores the rest. */
export class ExpressionParser extends Tokens {
  #levels = 0

  /** Reads an expression, or several with commas between them. */
  values(): Expression | undefined {
    const { from } = this
    const { items, isList } = this.#items()
    return isList ? { from, to: this.last, is: 'list', items } : items[0]
  }

  /** Reads the target of a loop or an assignment. */
  target(): Target {
    const { items, isList } = this.#items(COMPARES + 1)
    return isList || !items[0] ? { is: 'items', items: items.map(targetOf) } : targetOf(items[0])
  }

  expression(): Expression {
    const { from } = this
    const first = this.#binary(0)
    if (this.skip(':=')) {
      const value = this.expression()
      return { from, to: this.last, is: 'assigned', target: first, value }
    }
    if (!this.skip('if')) return first
    const test = this.#binary(0)
    if (!this.skip('else')) return first
    const second = this.expression()
    return { from, to: this.last, is: 'choice', test, options: [first, second] }
  }

  /** A type may be written as a string. */
  type(): Expression {
    const value = this.expression()
    return value.is === 'constant' && typeof value.value === 'string' && /^\w+$/.test(value.value)
      ? { from: value.from, to: value.to, is: 'name', name: value.value }
      : value
  }

  /** Reads the parameters of a function. Those of a lambda have no types. */
  parameters(isLambda = false): Parameter[] {
    const parameters: Parameter[] = []
    while (!CLOSES.has(this.token)) {
      const isRest = this.skip('*')
      const isNamedRest = this.skip('**')
      if (this.kind === 'name') {
        const to = this.#name()
        const type = !isLambda && this.skip(':') ? this.type() : undefined
        const otherwise = this.skip('=') ? this.expression() : undefined
        parameters.push({
          to,
          ...(type && { type }),
          ...(otherwise && { otherwise }),
          ...(isRest && { isRest }),
          ...(isNamedRest && { isNamedRest }),
        })
      } else this.skip('/')
      if (!this.skip(',')) break
    }
    return parameters
  }

  /** Reads the arguments of a call until its last bracket. */
  arguments(): Argument[] {
    const given: Argument[] = []
    while (!CLOSES.has(this.token)) {
      const { from } = this
      if (this.skip('**')) given.push({ value: spread(this.expression()), name: '**' })
      else {
        const value = this.#item()
        if (value.is === 'name' && this.skip('=')) given.push({ value: this.expression(), name: value.name })
        else given.push({ value: this.#isGenerated() ? this.#generated(from, value) : value })
      }
      if (!this.skip(',')) break
    }
    this.skipTo(')')
    return given
  }

  #items(least?: number): { items: Expression[]; isList: boolean } {
    const items: Expression[] = []
    let isList = false
    while (!CLOSES.has(this.token)) {
      items.push(this.#item(least))
      if (!this.skip(',')) break
      isList = true
    }
    return { items, isList }
  }

  #item(least?: number): Expression {
    const { from } = this
    if (this.skip('*')) return spread(this.#binary(0))
    const value = least === undefined ? this.expression() : this.#binary(least)
    // `with (open(path) as file, lock):`
    if (!this.skip('as')) return value
    const target = targetOf(this.#binary(COMPARES + 1))
    return { from, to: this.last, is: 'assigned', target, value }
  }

  /** Reads operators that bind at least as strongly as `least`. */
  #binary(least: number): Expression {
    const { from } = this
    let left = this.#operand()
    let sum: Expression[] | undefined
    for (let count = 0; ; count++) {
      if (count === LONGEST_CHAIN) this.stop()
      const { token } = this
      const power = this.kind === 'string' ? undefined : POWERS.get(token)
      if (power === undefined || power < least) return left
      const sign = { from: this.from, to: this.to }
      this.next()
      const isNegated = token === 'not' ? this.skip('in') : token === 'is' && this.skip('not')
      const right = this.#binary(power + 1)
      const span = { from, to: this.last }
      if (token === '+') {
        // Long sums would be nested deeply.
        if (sum) sum.push(right)
        else sum = [left, right]
        left = { ...span, is: 'joined', parts: sum }
        continue
      }
      sum = undefined
      left = combined(span, sign, token, [left, right])
      if (isNegated) left = { ...span, is: 'operation', operator: '!', parts: [left] }
    }
  }

  #operand(): Expression {
    if (this.#levels === MOST_LEVELS) this.stop()
    this.#levels++
    const found = this.#prefixed()
    this.#levels--
    return found
  }

  #prefixed(): Expression {
    const { from, token } = this
    switch (token) {
      case 'not': {
        this.next()
        const value = this.#binary(NOT)
        return { from, to: this.last, is: 'operation', operator: '!', parts: [value] }
      }
      case '-': {
        this.next()
        const value = this.#operand()
        return value.is === 'constant' && typeof value.value === 'number'
          ? { from, to: this.last, is: 'constant', value: -value.value }
          : value
      }
      case '+':
      case '~':
      case 'await':
        this.next()
        return this.#operand()
      case 'lambda': {
        this.next()
        const parameters = this.parameters(true)
        this.skip(':')
        const value = this.expression()
        const span = { from, to: this.last }
        const code = { ...span, name: '', parameters, body: () => [{ is: 'return', value } as const] }
        return { ...span, is: 'function', code }
      }
      case 'yield': {
        this.next()
        this.skip('from')
        const value = this.values()
        return { from, to: this.last, is: 'other', parts: value ? [value] : [] }
      }
      default:
        return this.#withMembers(from, this.#atom())
    }
  }

  /** Reads what follows a value: its members, calls and items. */
  #withMembers(from: number, first: Expression): Expression {
    let value = first
    for (let count = 0; ; count++) {
      if (count === LONGEST_CHAIN) this.stop()
      if (this.skip('.')) {
        const name = this.token
        this.next()
        value = { from, to: this.last, is: 'member', of: value, name }
      } else if (this.token === '(') {
        this.next()
        const given = this.arguments()
        if (value.is !== 'name' || value.name !== 'super')
          value = { from, to: this.last, is: 'call', callee: value, given }
      } else if (this.skip('[')) value = this.#itemOf(value, from)
      else return value
    }
  }

  /** Reads `orders[key]` or `orders[1:]` after the bracket. */
  #itemOf(of: Expression, from: number): Expression {
    const key = this.values() ?? { from: this.from, to: this.from, is: 'constant', value: null }
    if (this.token !== ':') {
      this.skipTo(']')
      return { from, to: this.last, is: 'item', of, key }
    }
    this.next()
    const end = this.values() ?? { from: this.from, to: this.from, is: 'constant', value: null }
    this.skipTo(']')
    const span = { from, to: this.last }
    const callee = { ...span, is: 'member', of, name: '[:]' } as const
    return { ...span, is: 'call', callee, given: [{ value: key }, { value: end }] }
  }

  #atom(): Expression {
    const { from, to, token, kind } = this
    if (kind === 'string') return this.#string()
    if (kind === 'number') {
      this.next()
      return { from, to, is: 'constant', value: /^\d+$/.test(token) ? Number(token) : token }
    }
    if (kind === 'name' && !KEYWORDS.has(token)) {
      const constant = CONSTANTS.get(token)
      if (constant === undefined) return this.#name()
      this.next()
      return { from, to, is: 'constant', value: constant }
    }
    if (this.skip('(')) return this.#inBrackets(from, ')')
    if (this.skip('[')) return this.#inBrackets(from, ']')
    if (this.skip('{')) return this.#inBraces(from)
    this.skip('...')
    return { from, to: this.last, is: 'other', parts: [] }
  }

  #name(): Expression {
    const { from, to, token: name } = this
    this.next()
    return { from, to, is: 'name', name }
  }

  #inBrackets(from: number, end: ')' | ']'): Expression {
    const { items, isList } = this.#items()
    const [first] = items
    if (first && this.#isGenerated()) {
      const value = this.#generated(from, first)
      this.skipTo(end)
      return { ...value, to: this.last }
    }
    this.skipTo(end)
    return first && end === ')' && !isList ? first : { from, to: this.last, is: 'list', items }
  }

  /** Reads a dictionary or a set. */
  #inBraces(from: number): Expression {
    const entries: Entry[] = []
    const items: Expression[] = []
    let generated: Expression | undefined
    while (!CLOSES.has(this.token)) {
      if (this.skip('**')) {
        const value = spread(this.expression())
        entries.push({ from: value.from, to: value.to, value })
      } else {
        const key = this.#item()
        const value = this.skip(':') ? this.expression() : undefined
        const span = { from: key.from, to: this.last }
        if (this.#isGenerated())
          generated = value
            ? this.#generated(from, { ...span, is: 'list', items: [key, value] }, true)
            : this.#generated(from, key)
        else if (value) entries.push({ ...span, key, value })
        else items.push(key)
      }
      if (!this.skip(',')) break
    }
    this.skipTo('}')
    const span = { from, to: this.last }
    if (generated) return { ...generated, ...span }
    return items.length > 0 ? { ...span, is: 'list', items } : { ...span, is: 'record', entries }
  }

  #isGenerated = () => this.token === 'for' || this.token === 'async'

  /** Reads `for order in orders if order.isOpen` after a value. */
  #generated(from: number, value: Expression, isRecord?: true): Expression {
    const body = this.#loops(value)
    return { from, to: this.last, is: 'generated', body, ...(isRecord && { isRecord }) }
  }

  #loops(value: Expression): Statement[] {
    if (this.#levels === MOST_LEVELS) this.stop()
    this.#levels++
    this.skip('async')
    let body: Statement[] = [{ is: 'yield', value }]
    if (this.skip('for')) {
      const item = this.target()
      this.skip('in')
      const over = this.#binary(0)
      body = [{ is: 'loop', item, over, body: this.#loops(value) }]
    } else if (this.skip('if')) {
      const test = this.#binary(0)
      body = [{ is: 'branches', test, blocks: [this.#loops(value), []] }]
    }
    this.#levels--
    return body
  }

  /** Reads a string. Strings that follow each other are one. */
  #string(): Expression {
    const { from } = this
    const parts: Expression[] = []
    while (this.kind === 'string') {
      parts.push(this.#stringPart())
      this.next()
    }
    return parts.length === 1 ? parts[0]! : { from, to: this.last, is: 'joined', parts }
  }

  #stringPart(): Expression {
    const { from, to, token } = this
    const [open = '', prefix = '', quotes = ''] = /^(\w*)("""|'''|"|')/.exec(token) ?? []
    const start = from + open.length
    const end = Math.max(start, token.endsWith(quotes) ? to - quotes.length : to)
    const textOf = (text: string) => (/r/i.test(prefix) ? text : unescaped(text))
    if (!/[ft]/i.test(prefix)) return { from, to, is: 'constant', value: textOf(this.text.slice(start, end)) }
    const parts: Expression[] = []
    let text = ''
    for (let at = start; at < end; ) {
      const next = indexOfBrace(this.text, at, end)
      text += this.text.slice(at, next)
      const isEscaped = this.text[next] === this.text[next + 1]
      at = next + (isEscaped ? 2 : 1)
      if (isEscaped && next < end) text += this.text[next]
      else if (this.text[next] === '{' && next < end) {
        if (text) parts.push({ from: start, to: next, is: 'constant', value: textOf(text) })
        text = ''
        const inner = new ExpressionParser(this.text, { from: at, to: end })
        inner.#levels = this.#levels
        parts.push(inner.expression())
        at = endOfReplacement(this.text, inner.last, end)
      }
    }
    if (text) parts.push({ from: start, to: end, is: 'constant', value: textOf(text) })
    return { from, to, is: 'joined', parts }
  }
}

const CONSTANTS = new Map([
  ['None', null],
  ['True', true],
  ['False', false],
])

const OPERATORS: Readonly<Record<string, Operator>> = {
  '==': '==',
  '!=': '!=',
  and: '&&',
  is: '==',
  in: 'in',
  not: 'in',
}

function combined(span: Span, sign: Span, token: string, parts: readonly [Expression, Expression]): Expression {
  if (token === 'or') return { ...span, is: 'choice', options: parts }
  if (token === '%' || token === '|' || token === '/')
    return {
      ...span,
      is: 'call',
      callee: { ...sign, is: 'name', name: token },
      given: parts.map((value) => ({ value })),
    }
  const operator = OPERATORS[token]
  return operator ? { ...span, is: 'operation', operator, parts } : { ...span, is: 'other', parts }
}

export const spread = (of: Expression): Expression => ({ from: of.from, to: of.to, is: 'spread', of })

/** Converts `(index, [id, *others])` to the target of an assignment. */
export function targetOf(code: Expression): Target {
  if (code.is === 'spread') return targetOf(code.of)
  return code.is === 'list' ? { is: 'items', items: code.items.map(targetOf) } : code
}

const unescaped = (text: string) => text.replace(/\\(["'\\])/g, '$1').replace(/\\\n/g, '')

const BRACE = /[{}]/g

function indexOfBrace(text: string, from: number, to: number): number {
  BRACE.lastIndex = from
  return BRACE.test(text) ? Math.min(to, BRACE.lastIndex - 1) : to
}

/** Returns the position after `!r:>10}` in a string. */
function endOfReplacement(text: string, from: number, to: number): number {
  let depth = 1
  let at = from
  while (at < to && depth > 0) {
    const next = indexOfBrace(text, at, to)
    depth += text[next] === '{' ? 1 : -1
    at = next + 1
  }
  return Math.min(at, to)
}
