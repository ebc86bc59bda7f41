import { LruCache } from '../../base/lru-cache.ts'
import { type Choice, neededTexts } from './needed-texts.ts'

/** A position in the texts that are searched for: all that begin with the same characters share it. */
interface State {
  /** The indexes of the next states, by kind of character. */
  next: Map<number, number>
  /** The choices of texts, one of which ends here. */
  choices: number[]
}

// Kinds of characters. Those in the texts have numbers from `FIRST` on, and all others are 0.
const BLANK = 1
const LINE_END = 2
const FIRST = 3

const BLANKS =
  '\t\n\v\f\r \u00a0\u1680\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200a\u2028\u2029\u202f\u205f\u3000\ufeff'
/** Of longer texts, only the beginning is searched for. */
const LONGEST = 10

// By pattern, because several searches share most of them. Sizes are estimates, in characters.
const known = new LruCache<readonly Choice[]>(1024 * 1024)

const choicesOf = (source: string): readonly Choice[] =>
  known.get(source) ?? known.keep(source, neededTexts(source), source.length)

interface PossibleLine<P> {
  /** The index of the line. */
  at: number
  text: string
  patterns: P[]
}

/**
 * Finds out which of many patterns may match a text. It looks for everything that they need, such as `fetch(`, in a
 * single pass (the algorithm of Aho and Corasick), so further patterns cost hardly any time.
 */
export class PatternSearch<P extends { readonly source: string }> {
  readonly #patterns: readonly P[]
  /** The patterns that need no text. */
  readonly #always: readonly P[]
  /** The index of the pattern of each choice, and the choices of each pattern. */
  readonly #patternOf: number[] = []
  readonly #choicesOf: readonly (readonly number[])[]
  /** By character. */
  readonly #kinds = new Uint8Array(65_536)
  readonly #kindsInLines: Uint8Array
  /** The next row for each row and kind of character, or its complement if a text or a line ends there. */
  readonly #table: Int32Array
  /** By row. */
  readonly #choicesAt = new Map<number, readonly number[]>()
  /** The number of lines that have been searched. */
  #lines = 0
  /** By choice: the last line with one of its texts. */
  readonly #lastLines: Int32Array

  constructor(patterns: readonly P[]) {
    this.#patterns = patterns
    const texts: { choice: number; text: string }[] = []
    this.#choicesOf = patterns.map(({ source }, nth) =>
      choicesOf(source).map((wanted) => {
        const choice = this.#patternOf.push(nth) - 1
        for (const text of new Set(wanted.map((text) => text.slice(0, LONGEST)))) texts.push({ choice, text })
        return choice
      }),
    )
    this.#always = patterns.filter((_, nth) => this.#choicesOf[nth]!.length === 0)
    this.#lastLines = new Int32Array(this.#patternOf.length)
    const characters = new Set(texts.map(({ text }) => text).join(''))
    for (const [nth, character] of [...characters].entries())
      for (const each of [character, character.toUpperCase()]) this.#kinds[each.charCodeAt(0)] = FIRST + nth
    for (const blank of BLANKS) this.#kinds[blank.charCodeAt(0)] = BLANK
    this.#kindsInLines = this.#kinds.slice()
    this.#kindsInLines['\n'.charCodeAt(0)] = LINE_END
    this.#table = this.#tableFor(texts, FIRST + characters.size)
  }

  #tableFor(texts: readonly { choice: number; text: string }[], width: number): Int32Array {
    const states: State[] = [{ next: new Map(), choices: [] }]
    for (const { choice, text } of texts) {
      let state = states[0]!
      for (const character of text) state = this.#stateAfter(state, character, states)
      state.choices.push(choice)
    }
    const table = new Int32Array(states.length * width)
    // By state: the row for the longest end of its text that also begins a text. It comes first, because it is shorter.
    const fallbacks = new Map([[0, 0]])
    for (const [state, fallback] of fallbacks) {
      const row = state * width
      table.copyWithin(row, fallback, fallback + width)
      for (const [kind, next] of states[state]!.next) {
        const other = state === 0 ? 0 : rowOf(table[fallback + kind]!)
        fallbacks.set(next, other)
        const choices = [...states[next]!.choices, ...(this.#choicesAt.get(other) ?? [])]
        if (choices.length > 0) this.#choicesAt.set(next * width, choices)
        table[row + kind] = choices.length > 0 ? ~(next * width) : next * width
      }
      table[row + BLANK] = row
      table[row + LINE_END] = ~0
    }
    return table
  }

  #stateAfter({ next }: State, character: string, states: State[]): State {
    const kind = this.#kinds[character.charCodeAt(0)]!
    const known = next.get(kind)
    if (known !== undefined) return states[known]!
    const state = { next: new Map(), choices: [] }
    next.set(kind, states.push(state) - 1)
    return state
  }

  /** Returns the patterns that may match a text. */
  possibleIn(text: string): ReadonlySet<P> {
    const possible = new Set(this.#always)
    this.#search(text, this.#kinds, (pattern) => possible.add(pattern))
    return possible
  }

  /** Returns the lines that a pattern may match, with all patterns that may match them. */
  possibleLines(text: string): PossibleLine<P>[] {
    const isAny = this.#always.length > 0
    const lines = isAny ? text.split('\n').map((line, at) => ({ at, text: line, patterns: [...this.#always] })) : []
    this.#search(text, this.#kindsInLines, (pattern, at, start) => {
      const last = isAny ? lines[at] : lines.at(-1)
      if (last?.at === at) last.patterns.push(pattern)
      else lines.push({ at, text: lineFrom(text, start), patterns: [pattern] })
    })
    return lines
  }

  /**
   * Reports a pattern as soon as a line contains one text of each of its choices, with the index of the line and the
   * position where it starts.
   */
  #search(text: string, kinds: Uint8Array, report: (pattern: P, line: number, start: number) => void): void {
    const first = ++this.#lines
    const place = { at: -1, row: 0 }
    let start = 0
    while (goToNextEnd(place, text, kinds, this.#table))
      if (place.row === 0) {
        this.#lines++
        start = place.at + 1
      } else
        for (const choice of this.#choicesAt.get(place.row)!)
          if (this.#completesPattern(choice))
            report(this.#patterns[this.#patternOf[choice]!]!, this.#lines - first, start)
  }

  /** Whether a text of this choice was the last thing that its pattern needed on the current line. */
  #completesPattern(choice: number): boolean {
    const line = this.#lines
    if (this.#lastLines[choice] === line) return false
    this.#lastLines[choice] = line
    return this.#choicesOf[this.#patternOf[choice]!]!.every((each) => this.#lastLines[each] === line)
  }
}

/**
 * Goes to the next character at which a text or a line ends. This loop takes most of the time. It is a function of its
 * own, because V8 optimizes a small one much faster, and only once.
 */
function goToNextEnd(place: { at: number; row: number }, text: string, kinds: Uint8Array, table: Int32Array): boolean {
  let { row } = place
  for (let at = place.at + 1; at < text.length; at++) {
    row = table[row + kinds[text.charCodeAt(at)]!]!
    if (row >= 0) continue
    place.at = at
    place.row = rowOf(row)
    return true
  }
  return false
}

const rowOf = (next: number): number => (next < 0 ? ~next : next)

function lineFrom(text: string, start: number): string {
  const end = text.indexOf('\n', start)
  return text.slice(start, end === -1 ? undefined : end)
}
