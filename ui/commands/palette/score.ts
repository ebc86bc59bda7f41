/** How well a query matches a text, and the positions of its characters. */
export interface FuzzyMatch {
  score: number
  hits: readonly number[]
}

const NONE: FuzzyMatch = { score: 0, hits: [] }
const BLANK = 32
const BEFORE_WORD = /[\s/._:-]/

/**
 * Searches for the query as a whole, or else for its characters in order. Characters at the start of a word score
 * highest, then consecutive ones, then those in a path's last part. Returns null if a character is missing.
 */
export function fuzzyScore(text: string, query: string): FuzzyMatch | null {
  if (!query) return NONE
  const lower = text.toLowerCase()
  const wanted = query.toLowerCase()
  const piece = pieceAt(text, lower, wanted)
  if (piece >= 0) {
    const hits = Array.from({ length: wanted.length }, (_, at) => piece + at)
    return { score: scoreOf(text, hits), hits }
  }
  const hits: number[] = []
  let from = 0
  // Compare character codes instead of strings: this runs for thousands of paths on every key press.
  for (let at = 0; at < wanted.length; at++) {
    const code = wanted.charCodeAt(at)
    if (code === BLANK) continue
    while (from < lower.length && lower.charCodeAt(from) !== code) from++
    if (from === lower.length) return null
    hits.push(from++)
  }
  return { score: scoreOf(text, hits), hits }
}

/** Returns the position of the whole query, preferably at the start of a word, or -1. */
function pieceAt(text: string, lower: string, wanted: string): number {
  const first = lower.indexOf(wanted)
  for (let at = first; at >= 0; at = lower.indexOf(wanted, at + 1)) if (beginsWord(text, at)) return at
  return first
}

function scoreOf(text: string, hits: readonly number[]): number {
  const nameAt = text.lastIndexOf('/') + 1
  let score = 0
  let before = -2
  for (const at of hits) {
    score += 1 + (beginsWord(text, at) ? 6 : 0) + (at === before + 1 ? 4 : 0) + (at >= nameAt ? 2 : 0)
    before = at
  }
  return score - 0.02 * text.length
}

function beginsWord(text: string, at: number): boolean {
  if (at === 0) return true
  const before = text.charCodeAt(at - 1)
  const here = text.charCodeAt(at)
  const isSmallLetter = before >= 97 && before <= 122
  return isSmallLetter ? here >= 65 && here <= 90 : BEFORE_WORD.test(text[at - 1]!)
}
