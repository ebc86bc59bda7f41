import type { Expression } from '../../program/code.ts'
import { Tokens } from './tokens.ts'

const PLAIN = /^(?:string|number|boolean|any|unknown|object|void|never|null|undefined|true|false|this|bigint|symbol)$/
const OPERATORS = /^(?:keyof|unique|infer|asserts|abstract|new|typeof)$/
/** Types that behave like their first argument. */
const SAME = /^(?:Promise|Partial|Required|Readonly|NonNullable|Awaited)$/
const LISTS = /^(?:Array|ReadonlyArray|Set)$/
const TABLES = /^(?:Record|Map|Omit|Pick)$/

const SIGNS = /["'`<>([{)\]};=+*?!]|&&|\|\|/g
const MOST_SIGNS = 100

/** Translates types to the expressions that evaluate to them. */
export class TypeParser extends Tokens {
  /** Returns undefined for a type that says nothing about its values. */
  type(): Expression | undefined {
    this.skip('|')
    let found = this.#operand()
    while (this.skip('|') || this.skip('&')) {
      const other = this.#operand()
      found ??= other
    }
    // `value is Order`, `T extends Order ? A : B`
    if (this.skip('is')) this.type()
    else if (this.token === 'extends' && !this.isOnNewLine) {
      this.next()
      this.type()
      if (this.skip('?')) {
        this.type()
        this.skip(':')
        this.type()
      }
    }
    return found
  }

  /** `: Order` */
  protected annotation(): Expression | undefined {
    return this.skip(':') ? this.type() : undefined
  }

  /** Skips `<T extends Order>`. */
  protected typeParameters(): void {
    if (this.token !== '<') return
    let depth = 0
    do {
      if (this.token === '<') depth++
      else if (this.token === '>') depth--
      if (/^[([{]$/.test(this.token)) this.continueAt(this.endOfBrackets(this.from))
      else this.next()
    } while (depth > 0 && this.token)
  }

  /** Skips `<Order>` behind a value, and returns false for a comparison. */
  protected typeArguments(): boolean {
    const { text, from } = this
    let depth = 0
    for (let [at, count] = [from, 0]; count < MOST_SIGNS; count++) {
      SIGNS.lastIndex = at
      if (!SIGNS.test(text)) return false
      at = SIGNS.lastIndex
      const sign = text[at - 1]!
      if (sign === '<') depth++
      else if (sign === '>') {
        if (--depth > 0) continue
        if (!/[(`;,)\]}.:]/.test(text[this.codeAfter(at)] ?? ';')) return false
        this.continueAt(at)
        return true
      } else if (/[([{]/.test(sign)) at = this.endOfBrackets(at - 1)
      else if (/["'`]/.test(sign)) at = sign === '`' ? this.endOfTemplate(at - 1) : this.endOfString(at - 1)
      else if (sign === '=' && text[at] === '>') at++
      else return false
    }
    return false
  }

  #operand(): Expression | undefined {
    const { from } = this
    let found: Expression | undefined
    if (this.token === 'readonly' || this.token === '-') this.next()
    if (this.kind === 'name' && OPERATORS.test(this.token) && !/^[,;)|&>=]/.test(this.peek())) {
      this.next()
      this.#operand()
      return undefined
    }
    this.typeParameters()
    if (this.token === '(') {
      const end = this.endOfBrackets(this.from)
      if (this.text.startsWith('=>', this.codeAfter(end))) {
        this.continueAt(end)
        this.next()
        this.type()
        return undefined
      }
      this.next()
      found = this.type()
      this.close(')')
    } else if (this.token === '{' || this.token === '[') this.continueAt(this.endOfBrackets(this.from))
    else if (this.kind === 'name') found = this.#named()
    else if (this.kind === 'string' || this.kind === 'template' || this.kind === 'number') this.next()
    while (this.token === '[' && !this.isOnNewLine) {
      const isList = this.peek().startsWith(']')
      this.continueAt(this.endOfBrackets(this.from))
      found = isList && found ? { from, to: this.last, is: 'list', items: [], type: found } : undefined
    }
    return found
  }

  #named(): Expression | undefined {
    const { from, token } = this
    this.next()
    let found: Expression | undefined = PLAIN.test(token) ? undefined : { from, to: this.last, is: 'name', name: token }
    // `import('./orders').Order`
    if (token === 'import' && this.token === '(') this.continueAt(this.endOfBrackets(this.from))
    while (this.skip('.')) {
      if (found) found = { from, to: this.to, is: 'member', of: found, name: this.token }
      this.next()
    }
    if (this.token !== '<') return found
    this.next()
    let first: Expression | undefined
    for (let isFirst = true; !/^>?$/.test(this.token); isFirst = false) {
      const { from: start } = this
      const each = this.type()
      if (isFirst) first = each
      if (!this.skip(',') && this.from === start) this.next()
    }
    this.skip('>')
    if (SAME.test(token) && first) return first
    if (LISTS.test(token) && first) return { from, to: this.last, is: 'list', items: [], type: first }
    return TABLES.test(token) ? undefined : found
  }
}
