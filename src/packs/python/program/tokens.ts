import type { Span } from '../../program/code.ts'

const SIGNS = /["'#()[\]{}\n]/g
const SPACE = /\s*/y
// A bracket may be missing above.
const DECLARES = /[ \t]*(?:@\w|(?:async[ \t]+)?def[ \t]|class[ \t])/y

const endOf = (pattern: RegExp, text: string, at: number): number => {
  pattern.lastIndex = at
  return pattern.test(text) ? pattern.lastIndex : at
}

/** Returns the position after a string whose quotes start at `at`. */
function endOfString(text: string, at: number): number {
  const quote = text[at]!
  const three = quote.repeat(3)
  if (text.startsWith(three, at)) {
    const end = text.indexOf(three, at + 3)
    return end === -1 ? text.length : end + 3
  }
  for (let next = at + 1; next < text.length; next++) {
    const character = text[next]
    if (character === '\\') next++
    else if (character === quote || character === '\n') return next + 1
  }
  return text.length
}

/** Returns the end of a line and of those on which it continues, because a bracket is open. */
export function endOfLine(text: string, from: number, to: number): number {
  let depth = 0
  SIGNS.lastIndex = from
  while (SIGNS.test(text)) {
    const at = SIGNS.lastIndex - 1
    if (at >= to) break
    const sign = text[at]!
    if (sign === '\n') {
      const isContinued = text[at - 1] === '\\' || (text[at - 1] === '\r' && text[at - 2] === '\\')
      if (!isContinued && (depth === 0 || endOf(DECLARES, text, at + 1) > at + 1)) return at
    } else if (sign === '"' || sign === "'") SIGNS.lastIndex = endOfString(text, at)
    else if (sign === '#') {
      const end = text.indexOf('\n', at)
      if (end === -1) break
      SIGNS.lastIndex = end
    } else depth = Math.max(0, depth + ('([{'.includes(sign) ? 1 : -1))
  }
  return to
}

/** Returns the position of the next code, or `to`. */
export function codeAfter(text: string, from: number, to: number): number {
  let at = endOf(SPACE, text, from)
  while (text[at] === '#' || text[at] === '\\') {
    const end = text[at] === '#' ? text.indexOf('\n', at) : at + 1
    if (end === -1) return to
    at = endOf(SPACE, text, end)
  }
  return Math.min(at, to)
}

export const columnAt = (text: string, at: number): number => at - text.lastIndexOf('\n', at - 1) - 1

/** Returns the end of a line and of the following ones that are indented further. */
export function endOfBlock(text: string, from: number, to: number): number {
  const column = columnAt(text, from)
  let end = endOfLine(text, from, to)
  for (let next = codeAfter(text, end, to); next < to; next = codeAfter(text, end, to)) {
    if (columnAt(text, next) <= column) break
    end = endOfLine(text, next, to)
  }
  return end
}

const TOKEN =
  /[A-Za-z_\u0080-\uffff][\w\u0080-\uffff]*|\.?\d[\w.]*(?:(?<=\d[eE])[-+]\d+)?|\*\*=?|\/\/=?|<<=?|>>=?|\.\.\.|->|[-+*/%@&|^=<>!:]=|./sy
const NAME = /^[A-Za-z_\u0080-\uffff]/
const NUMBER = /^\.?\d/
const STRING_PREFIX = /^[rbfut]{1,2}$/i

/** Reads the tokens in a part of a text. */
export class Tokens {
  readonly text: string
  /** The current token. Empty at the end. */
  token = ''
  kind: 'name' | 'number' | 'string' | 'sign' = 'sign'
  from: number
  to: number
  /** The end of the token before. */
  last: number
  readonly end: number
  constructor(text: string, { from, to }: Span) {
    this.text = text
    this.from = this.to = this.last = from
    this.end = to
    this.next()
  }

  next(): void {
    const { text, end } = this
    this.last = this.to
    this.from = codeAfter(text, this.to, end)
    if (this.from >= end) {
      this.stop()
      return
    }
    this.to = endOf(TOKEN, text, this.from)
    this.token = text.slice(this.from, this.to)
    this.kind = NAME.test(this.token) ? 'name' : NUMBER.test(this.token) ? 'number' : 'sign'
    const quotes = STRING_PREFIX.test(this.token) ? this.to : this.from
    if (text[quotes] !== '"' && text[quotes] !== "'") return
    this.kind = 'string'
    this.to = Math.min(end, endOfString(text, quotes))
    this.token = text.slice(this.from, this.to)
  }

  /** Ignores the rest. */
  stop(): void {
    this.token = ''
    this.kind = 'sign'
    this.from = this.to = this.end
  }

  /** Skips a token if it is the current one. */
  skip(token: string): boolean {
    if (this.token !== token) return false
    this.next()
    return true
  }

  /** Skips all tokens before one, and that as well. */
  skipTo(token: string): void {
    while (this.token && this.token !== token) this.next()
    this.next()
  }
}
