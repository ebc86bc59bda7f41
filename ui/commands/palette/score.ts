/** How well a query fits a text, and where its characters are in it. */
export interface FuzzyMatch {
  score: number
  hits: readonly number[]
}

const NONE: FuzzyMatch = { score: 0, hits: [] }
const BLANK = 32
const BEFORE_WORD = /[\s/._:-]/

/**
 * Looks for the query in one piece, else for its characters in their order, each at its first place. Beginnings of
 * words count most, then characters that follow each other, then those in a path's last part. Null when one is missing.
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
  // By character codes, like the score: this runs for thousands of paths at each key.
  for (let at = 0; at < wanted.length; at++) {
    const code = wanted.charCodeAt(at)
    if (code === BLANK) continue
    while (from < lower.length && lower.charCodeAt(from) !== code) from++
    if (from === lower.length) return null
    hits.push(from++)
  }
  return { score: scoreOf(text, hits), hits }
}

/** Where the text has the whole query: at the beginning of a word if it can be. -1 for nowhere. */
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
