import { esc, type Html, trusted } from '../kit/markup/html.ts'
import { HIGHLIGHT_LANGUAGES, type Language, type LanguageRules } from './languages.ts'
import { LONGEST_LINE, restHtml } from './long-lines.ts'

/** A highlighted piece of a line of code. */
export interface Token {
  t: string
  /** The CSS classes; may be empty. */
  c: string
}

/** The comment or string that continues on the next line. Pass it on from line to line. */
export type LineState = string | null

/** A block comment, a template string, or a string that ends with these three quotes. */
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
 * Splits a line into highlighted pieces, and returns the state at its end. The part that isn't shown is a single piece.
 * It counts as closed, unless it is part of a comment or string that has no end.
 */
export function tokenizeLine(text: string, language: Language, state: LineState): { toks: Token[]; st: LineState } {
  if (language === 'plain') return { toks: text ? [{ t: text, c: '' }] : [], st: state }
  const line = new LineReader(text, HIGHLIGHT_LANGUAGES[language], state as OpenText | null)
  while (line.at < Math.min(text.length, LONGEST_LINE)) line.readToken()
  if (line.at < text.length && line.state) line.readToken()
  if (line.at < text.length) line.toks.push({ t: text.slice(line.at), c: '' })
  if (language === 'js' && IMPORT.test(text)) {
    for (const token of line.toks) if (token.c === 'tk-s') token.c = 'tk-s mod'
  }
  return { toks: line.toks, st: line.state }
}

/** Matches everything that can continue on the next line. */
const OPENING = /\/\*|`|"""|'''/

/** Returns the state at the end of a line. Much faster than `tokenizeLine`, which only runs if necessary. */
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
  /** The position of the next ">", to search for it only once. */
  #closing = -1
  /** No number can start before this position. */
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

  /** Reads the rest of a comment or string, whose end is searched for from `from`. */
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
    // A number can't start among digits that are part of a word. The last digit may still start "0x".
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

  /** Whether a "(" follows, possibly after type arguments. */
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

/** Returns the end of a sticky pattern's match at a position, or 0. */
function endOf(pattern: RegExp, text: string, at: number): number {
  pattern.lastIndex = at
  return pattern.test(text) ? pattern.lastIndex : 0
}

function endBehind(text: string, from: number, closer: string): number {
  const found = text.indexOf(closer, from)
  return found < 0 ? -1 : found + closer.length
}

/**
 * Returns the position after the closing quote, or -1. A regular expression would overflow the stack on strings of
 * several megabytes.
 */
function endOfText(text: string, from: number, quote: string): number {
  for (let at = from; at < text.length; at++) {
    if (text[at] === '\\') at++
    else if (text[at] === quote) return at + 1
  }
  return -1
}

/**
 * Renders the tokens of a line, up to its longest visible length. The characters from `from` up to `to` are put into a
 * `<mark>`.
 */
export function renderTokens(tokens: readonly Token[], [from, to]: readonly [number, number] = [0, 0]): Html {
  const length = tokens.reduce((sum, { t }) => sum + t.length, 0)
  const end = Math.min(length, LONGEST_LINE)
  const first = Math.min(from, end)
  const last = Math.min(to, end)
  const rest = length > end ? restHtml(length - end).text : ''
  if (last <= first) return trusted(markup(tokens, 0, end) + rest)
  const marked = `<mark>${markup(tokens, first, last)}</mark>`
  return trusted(markup(tokens, 0, first) + marked + markup(tokens, last, end) + rest)
}

/** Renders the part of the tokens between two characters of their line. */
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

/** Returns the state at the start of each line of a file. Cached by array. */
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

/** Guesses the state at the start of an excerpt, from the comment or string that it seems to end. */
export function guessStartState(lines: readonly string[], language: Language): LineState {
  if (language === 'plain') return null
  const { tpl, block } = HIGHLIGHT_LANGUAGES[language]
  const quote = tpl && lines.find((line) => line.includes('`'))
  if (quote && /^\s*`\s*([)\]};,.]|$)/.test(quote)) return 'tpl'
  return block && beginsInComment(lines) ? 'block' : null
}

/** Whether the first line ends a comment, or all lines start with a star until one does. */
function beginsInComment(lines: readonly string[]): boolean {
  const [first = ''] = lines
  if (first.includes('/*')) return false
  if (/^[^/]*\*\//.test(first)) return true
  const after = lines.findIndex((line) => !/^\s*\*(\s|$)/.test(line))
  return after !== 0 && lines.length > 0 && (after < 0 || /^\s*\*+\//.test(lines[after]!))
}

/** Returns the number of lines, without the empty one after a final line break. */
export function lineCount(lines: readonly string[]): number {
  return lines.at(-1) === '' ? lines.length - 1 : lines.length
}
