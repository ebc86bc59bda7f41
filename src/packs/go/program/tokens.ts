export type TokenKind = 'name' | 'number' | 'string' | 'sign' | 'end'

const NAME = /[\w\u0080-\uffff]+/y
const NUMBER = /\.?\d[\w.]*(?:(?<=[eEpP])[-+]\d+)?/y
const SIGN = /<<=|>>=|&\^=|\.\.\.|&&|\|\||<-|\+\+|--|[-+*/%&|^=!<>:]=|<<|>>|&\^|./suy
// The parts of code that can contain brackets which don't count.
const BRACES = /[{}"'`]|\/[/*]/g

/** Reads the tokens of Go code. The members describe the current one. */
export class Tokens {
  readonly text: string
  kind: TokenKind = 'sign'
  /** The code of the token. */
  value = ''
  from = 0
  to = 0
  /** Whether it is the first token of its line, and so starts a statement unless the last line ends with an operator. */
  isFirst = true
  /** The end of the token before. */
  last = 0

  constructor(text: string, at = 0) {
    this.text = text
    this.to = at
    this.next()
  }

  next(): void {
    const { text } = this
    this.last = this.to
    const from = this.#codeAfter(this.to)
    this.from = from
    const first = text.charCodeAt(from)
    if (from >= text.length) {
      this.kind = 'end'
      this.to = text.length
    } else if (first === 34 || first === 39 || first === 96) {
      this.kind = 'string'
      this.to = endOfString(text, from)
    } else if (isDigit(first) || (first === 46 && isDigit(text.charCodeAt(from + 1)))) {
      this.kind = 'number'
      this.to = endOf(NUMBER, text, from)
    } else if (first > 127 || first === 95 || (first > 64 && first < 91) || (first > 96 && first < 123)) {
      this.kind = 'name'
      this.to = endOf(NAME, text, from)
    } else {
      this.kind = 'sign'
      this.to = endOf(SIGN, text, from)
    }
    this.value = text.slice(from, this.to)
  }

  /** Continues at a position, as if the token before ended there. */
  moveTo(at: number): void {
    this.to = at
    this.next()
  }

  /** Whether the current token is a sign or a keyword. */
  is(value: string): boolean {
    return this.value === value
  }

  /** Skips a sign or a keyword if it is the current token. */
  skip(value: string): boolean {
    if (this.value !== value) return false
    this.next()
    return true
  }

  /** Skips everything up to the end of the block that starts with the current token. */
  skipBlock(): void {
    this.moveTo(endOfBlock(this.text, this.to))
  }

  /** Returns the position after spaces and comments. */
  #codeAfter(at: number): number {
    const { text } = this
    this.isFirst = at === 0
    for (let next = at; ; next++) {
      const code = text.charCodeAt(next)
      if (code === 10) this.isFirst = true
      else if (code === 47 && text[next + 1] === '/') {
        const end = text.indexOf('\n', next)
        if (end === -1) return text.length
        next = end - 1
      } else if (code === 47 && text[next + 1] === '*') {
        const end = text.indexOf('*/', next + 2)
        if (end === -1) return text.length
        next = end + 1
      } else if (code !== 32 && code !== 9 && code !== 13) return next
    }
  }
}

const isDigit = (code: number) => code > 47 && code < 58

function endOf(pattern: RegExp, text: string, at: number): number {
  pattern.lastIndex = at
  return pattern.test(text) ? pattern.lastIndex : at + 1
}

function endOfString(text: string, from: number): number {
  const quote = text[from]
  if (quote === '`') {
    const end = text.indexOf('`', from + 1)
    return end === -1 ? text.length : end + 1
  }
  for (let at = from + 1; at < text.length; at++) {
    const character = text[at]
    if (character === '\\') at++
    else if (character === quote || character === '\n') return at + 1
  }
  return text.length
}

/** Returns the position after the brace that closes a block. */
function endOfBlock(text: string, from: number): number {
  let depth = 1
  BRACES.lastIndex = from
  for (let found = BRACES.exec(text); found; found = BRACES.exec(text)) {
    const [sign] = found
    if (sign === '{') depth++
    else if (sign === '}') {
      if (--depth === 0) return found.index + 1
    } else {
      const end =
        sign === '//'
          ? text.indexOf('\n', found.index)
          : sign === '/*'
            ? text.indexOf('*/', found.index + 2)
            : undefined
      if (end === -1) break
      BRACES.lastIndex = end ?? endOfString(text, found.index)
    }
  }
  return text.length
}
