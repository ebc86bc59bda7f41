const SPACE = /\s*/y
const FLAGS = /[a-z]*/y

const endOf = (pattern: RegExp, text: string, at: number): number => {
  pattern.lastIndex = at
  return pattern.test(text) ? pattern.lastIndex : at
}

// An operand follows these words, so a slash or a "<" after them isn't an operator.
const BEFORE_OPERAND =
  /^(?:return|typeof|case|in|of|delete|void|throw|new|else|do|await|yield|instanceof|extends|default)$/
const LONGEST_KEYWORD = 10
const isInWord = (code: number) =>
  (code >= 97 && code <= 122) || (code >= 65 && code <= 90) || (code >= 48 && code <= 57) || code === 95 || code === 36

// `<Order items={all}>`, `<>`. Type parameters are followed by those of a function: `<T>(value: T) => …`, `<T,>(…) => …`
const ELEMENT = /<(?:>|[A-Za-z][\w.:-]*(?:\s+(?!extends\b)|\/?>(?!\()|(?=\/)))/y
const TAG_SIGNS = /["'{>]/g
const CONTENT_SIGNS = /[{<]/g

const BRACKETS = {
  '{': { end: '}', signs: /["'`/{}]/g, signsWithElements: /["'`/{}<]/g },
  '(': { end: ')', signs: /["'`/()]/g, signsWithElements: /["'`/()<]/g },
  '[': { end: ']', signs: /["'`/[\]]/g, signsWithElements: /["'`/[\]<]/g },
} as const

const LONGEST_PATTERN = 1000

/** Finds the ends of strings, comments, blocks and other parts of a text without parsing the code in them. */
export class Scanner {
  readonly text: string
  /** Whether the text may contain elements like `<Order />`. */
  #hasElements: boolean
  /** The positions after the ends of brackets, by that of the first one. */
  readonly #ends = new Map<number, number>()
  /** Whether a bracket or a template that has been read has no end. */
  isIncomplete = false

  constructor(text: string, hasElements: boolean) {
    this.text = text
    this.#hasElements = hasElements
  }

  /** Returns the position of the next code. */
  codeAfter(from: number): number {
    let at = endOf(SPACE, this.text, from)
    while (this.#isComment(at)) at = endOf(SPACE, this.text, this.#endOfComment(at))
    return at
  }

  #isComment(at: number): boolean {
    const { text } = this
    return text[at] === '/' && (text[at + 1] === '/' || text[at + 1] === '*')
  }

  #endOfComment(at: number): number {
    const { text } = this
    const isLine = text[at + 1] === '/'
    const end = isLine ? text.indexOf('\n', at) : text.indexOf('*/', at + 2)
    return end === -1 ? text.length : end + (isLine ? 0 : 2)
  }

  /** Returns the position after a string. Without its end, it only fills the line. */
  endOfString(from: number): number {
    const { text } = this
    const quote = text[from]
    for (let at = from + 1; at < text.length; at++) {
      const character = text[at]
      if (character === quote) return at + 1
      if (character === '\\') at++
      else if (character === '\n') return at
    }
    return text.length
  }

  endOfTemplate(from: number): number {
    const { text } = this
    for (let at = from + 1; at < text.length; at++) {
      const character = text[at]
      if (character === '`') return at + 1
      if (character === '\\') at++
      else if (character === '$' && text[at + 1] === '{') at = this.endOfBrackets(at + 1) - 1
    }
    this.isIncomplete = true
    return text.length
  }

  /** Returns the position after a regular expression; undefined for a division. */
  endOfPattern(from: number): number | undefined {
    const { text } = this
    let isClass = false
    for (let at = from + 1; at < from + LONGEST_PATTERN; at++) {
      const character = text[at]
      if (character === undefined || character === '\n') return undefined
      if (character === '\\') at++
      else if (character === '[') isClass = true
      else if (character === ']') isClass = false
      else if (character === '/' && !isClass) return endOf(FLAGS, text, at + 1)
    }
    return undefined
  }

  /** Returns the position after `<Order>…</Order>`; undefined for other code. */
  endOfElement(from: number): number | undefined {
    const { text } = this
    if (!this.#hasElements || endOf(ELEMENT, text, from) === from) return undefined
    let depth = 0
    for (let at = from; at < text.length; ) {
      if (text[at] === '{') at = this.endOfBrackets(at)
      else {
        const isEnd = text[at + 1] === '/'
        at = this.#endOfTag(at + 1)
        if (isEnd) depth--
        else if (text[at - 2] !== '/') depth++
      }
      if (depth <= 0) return at
      at = endOf(CONTENT_SIGNS, text, at) - 1
      if (text[at] !== '{' && text[at] !== '<') break
    }
    // Don't look for the end of each element again.
    this.#hasElements = false
    return undefined
  }

  #endOfTag(from: number): number {
    const { text } = this
    for (let at = from; at < text.length; ) {
      TAG_SIGNS.lastIndex = at
      if (!TAG_SIGNS.test(text)) break
      at = TAG_SIGNS.lastIndex
      const sign = text[at - 1]!
      if (sign === '>') return at
      const end = sign === '{' ? this.endOfBrackets(at - 1) : text.indexOf(sign, at) + 1
      if (end === 0) break
      at = end
    }
    return text.length
  }

  /** Returns the position after the bracket that closes the one at `from`; the end of the text if none does. */
  endOfBrackets(from: number): number {
    const known = this.#ends.get(from)
    if (known !== undefined) return known
    const { text } = this
    const open = text[from] as keyof typeof BRACKETS
    const { end, signs: plain, signsWithElements } = BRACKETS[open]
    const signs = this.#hasElements ? signsWithElements : plain
    // Remember the brackets inside, too, or nested code is searched repeatedly.
    const opened: number[] = []
    for (let at = from; ; ) {
      signs.lastIndex = at
      if (!signs.test(text)) break
      at = signs.lastIndex
      const sign = text[at - 1]
      if (sign === open) opened.push(at - 1)
      else if (sign !== end) at = this.#endOfOther(at - 1)
      else {
        this.#ends.set(opened.pop()!, at)
        if (opened.length === 0) return at
      }
    }
    this.isIncomplete = true
    for (const each of opened) this.#ends.set(each, text.length)
    return text.length
  }

  /** Returns the position after a string, a comment, a pattern or an element, or after any other character. */
  #endOfOther(at: number): number {
    const sign = this.text[at]
    if (sign === '`') return this.endOfTemplate(at)
    if (sign === '"' || sign === "'") return this.endOfString(at)
    if (this.#isComment(at)) return this.#endOfComment(at)
    const end = this.#followsValue(at) ? undefined : sign === '/' ? this.endOfPattern(at) : this.endOfElement(at)
    return end ?? at + 1
  }

  #followsValue(at: number): boolean {
    const { text } = this
    let last = at - 1
    while (last >= 0 && text.charCodeAt(last) <= 32) last--
    if (!isInWord(text.charCodeAt(last))) return /[)\]"']/.test(text[last] ?? '')
    let start = last
    while (last - start < LONGEST_KEYWORD && isInWord(text.charCodeAt(start - 1))) start--
    return !BEFORE_OPERAND.test(text.slice(start, last + 1))
  }
}
