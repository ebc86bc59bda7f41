import { esc, type Html, trusted } from '../kit/markup/html.ts'
import { HIGHLIGHT_LANGUAGES, type Language, type LanguageRules } from './languages.ts'

/** A coloured piece of a line of code. */
export interface Token {
  t: string
  /** Its classes; may be empty. */
  c: string
}

/** The state between two lines: a comment or text that goes on. Hand it from one line to the next. */
export type LineState = string | null

/** What goes on in the next line: a comment, a text in backticks, or a text that ends with these three quotes. */
type OpenText = 'block' | 'tpl' | '"""' | "'''"

const DOC_START = /[rbuf]{0,2}("""|''')/iy
const NUMBER = /(?:0x[\da-f]+|\d[\d_]*(?:\.\d+)?(?:e[+-]?\d+)?n?)\b/iy
const DIGITS = /[\d_]+/y
const WORD = /[@$]?[\p{L}_$][\p{L}\p{N}_$]*/uy
const SPACE = /\s*/y
const PROPERTY = /\s*\??:(?!:)/y
const OPERATOR = /=>|[=!]==?|[<>]=|&&|\|\||\?[?.]|\.{3}|[-+*/%=<>!&|^~?:]/y
const IMPORT = /\b(?:from|import|require)\s*(?:\(\s*)?['"]/

/**
 * The coloured pieces of one line, which begins in a given state, and the state at its end. One pass from left to
 * right: a minified file is a single line.
 */
export function tokenizeLine(text: string, language: Language, state: LineState): { toks: Token[]; st: LineState } {
  if (language === 'plain') return { toks: text ? [{ t: text, c: '' }] : [], st: state }
  const line = new LineReader(text, HIGHLIGHT_LANGUAGES[language], state as OpenText | null)
  while (line.at < text.length) line.readToken()
  if (language === 'js' && IMPORT.test(text)) {
    for (const token of line.toks) if (token.c === 'tk-s') token.c = 'tk-s mod'
  }
  return { toks: line.toks, st: line.state }
}

/** What may go on in the next line begins with one of these. */
const OPENING = /\/\*|`|"""|'''/

/** The state at the end of a line that begins in a given one: far quicker than its pieces. */
export function stateBehind(text: string, language: Language, state: LineState): LineState {
  return state || OPENING.test(text) ? tokenizeLine(text, language, state).st : null
}

type Piece = [end: number, classes: string]

class LineReader {
  at = 0
  readonly toks: Token[] = []
  state: OpenText | null
  readonly #text: string
  readonly #rules: LanguageRules
  /** The next ">", once it was looked for. */
  #closing = -1
  /** Up to here no number can begin. */
  #noNumber = 0

  constructor(text: string, rules: LanguageRules, state: OpenText | null) {
    this.#text = text
    this.#rules = rules
    this.state = state
  }

  readToken(): void {
    const [end, c] = this.state ? this.#openText(this.state, this.at) : this.#code()
    if (end > this.at) this.toks.push({ t: this.#text.slice(this.at, end), c })
    this.at = end
  }

  /** Goes on with a comment or text; its end is looked for from `from`. */
  #openText(state: OpenText, from: number): Piece {
    const text = this.#text
    const end = state === 'tpl' ? endOfText(text, from, '`') : endBehind(text, from, state === 'block' ? '*/' : state)
    this.state = end < 0 ? state : null
    return [end < 0 ? text.length : end, state === 'block' ? 'tk-c' : 'tk-s']
  }

  #code(): Piece {
    const { at } = this
    const text = this.#text
    const { line, block, tpl, doc } = this.#rules
    const first = text[at]!
    if (text.startsWith(line, at)) return [text.length, 'tk-c']
    if (block && text.startsWith('/*', at)) return this.#openText('block', at + 2)
    if (tpl && first === '`') {
      this.state = 'tpl'
      return [at + 1, 'tk-s']
    }
    const opened = doc ? endOf(DOC_START, text, at) : 0
    if (opened) {
      this.state = text.slice(opened - 3, opened) as OpenText
      return [opened, 'tk-s']
    }
    if (first === '"' || first === "'") {
      const end = endOfText(text, at + 1, first)
      return [end < 0 ? text.length : end, 'tk-s']
    }
    const number = this.#endOfNumber()
    if (number) return [number, 'tk-n']
    const word = endOf(WORD, text, at)
    if (word) return [word, this.#wordClass(text.slice(at, word), word)]
    const space = endOf(SPACE, text, at)
    if (space > at) return [space, '']
    const operator = endOf(OPERATOR, text, at)
    return operator ? [operator, 'tk-o'] : [at + (text.codePointAt(at)! > 0xffff ? 2 : 1), 'tk-x']
  }

  #endOfNumber(): number {
    const { at } = this
    const first = this.#text.charCodeAt(at)
    if (at < this.#noNumber || first < 48 || first > 57) return 0
    const end = endOf(NUMBER, this.#text, at)
    // Digits that run into a word are no number, wherever one begins among them; the last may open "0x".
    if (!end) this.#noNumber = endOf(DIGITS, this.#text, at) - 1
    return end
  }

  #wordClass(word: string, end: number): string {
    const { kw, ci } = this.#rules
    if (kw.has(ci ? word.toLowerCase() : word)) return 'tk-k'
    if (this.#isCalled(end)) return 'tk-f id'
    if (ci) return 'id'
    if (word >= 'A' && word < '[') return 'tk-t id'
    return endOf(PROPERTY, this.#text, end) ? 'tk-p id' : 'id'
  }

  /** A "(" follows, perhaps after type arguments. */
  #isCalled(end: number): boolean {
    const text = this.#text
    const next = endOf(SPACE, text, end)
    if (text[next] !== '<') return text[next] === '('
    if (this.#closing < next) {
      const found = text.indexOf('>', next)
      this.#closing = found < 0 ? text.length : found
    }
    return text[this.#closing + 1] === '('
  }
}

/** Where a sticky pattern that matches here ends, or 0. */
function endOf(pattern: RegExp, text: string, at: number): number {
  pattern.lastIndex = at
  return pattern.test(text) ? pattern.lastIndex : 0
}

function endBehind(text: string, from: number, closer: string): number {
  const found = text.indexOf(closer, from)
  return found < 0 ? -1 : found + closer.length
}

/** Behind the quote that closes a text; -1 without one. A pattern would run out of stack on a text of megabytes. */
function endOfText(text: string, from: number, quote: string): number {
  for (let at = from; at < text.length; at++) {
    if (text[at] === '\\') at++
    else if (text[at] === quote) return at + 1
  }
  return -1
}

/** The tokens as markup, with the characters from `from` up to `to` marked. */
export function renderTokens(tokens: readonly Token[], [from, to]: readonly [number, number] = [0, 0]): Html {
  if (to <= from) return trusted(markup(tokens, 0, Number.POSITIVE_INFINITY))
  const marked = `<mark>${markup(tokens, from, to)}</mark>`
  return trusted(markup(tokens, 0, from) + marked + markup(tokens, to, Number.POSITIVE_INFINITY))
}

/** The part of the tokens between two characters of their line. */
function markup(tokens: readonly Token[], from: number, to: number): string {
  let text = ''
  let at = 0
  for (const { t, c } of tokens) {
    const end = at + t.length
    if (end > from && at < to) {
      const part = esc(at < from || end > to ? t.slice(Math.max(from - at, 0), to - at) : t)
      text += c ? `<span class="${c}">${part}</span>` : part
    }
    at = end
  }
  return text
}

const startStates = new WeakMap<readonly string[], LineState[]>()

/** The state at the start of each line of a whole file. Worked out once for each array of lines. */
export function lineStartStates(lines: readonly string[], language: Language): readonly LineState[] {
  let states = startStates.get(lines)
  if (!states) {
    let state: LineState = null
    states = lines.map((line) => {
      const start = state
      state = stateBehind(line, language, state)
      return start
    })
    startStates.set(lines, states)
  }
  return states
}

/** The state in which lines begin whose file isn't at hand: they may close what began before. */
export function guessStartState(lines: readonly string[], language: Language): LineState {
  if (language === 'plain') return null
  const { tpl, block } = HIGHLIGHT_LANGUAGES[language]
  const quote = tpl && lines.find((line) => line.includes('`'))
  if (quote && /^\s*`\s*([)\]};,.]|$)/.test(quote)) return 'tpl'
  return block && beginsInComment(lines) ? 'block' : null
}

/** The first line closes a comment, or it is one of several that begin with a star up to the one that does. */
function beginsInComment(lines: readonly string[]): boolean {
  const [first = ''] = lines
  if (first.includes('/*')) return false
  if (/^[^/]*\*\//.test(first)) return true
  const after = lines.findIndex((line) => !/^\s*\*(\s|$)/.test(line))
  return after !== 0 && lines.length > 0 && (after < 0 || /^\s*\*+\//.test(lines[after]!))
}

/** The number of lines, without the empty one after a last line break. */
export function lineCount(lines: readonly string[]): number {
  return lines.at(-1) === '' ? lines.length - 1 : lines.length
}
