/** How well a query fits a text, and where its characters are in it. */
export interface FuzzyMatch {
  score: number
  hits: readonly number[]
}

const NONE: FuzzyMatch = { score: 0, hits: [] }
const BEFORE_WORD = /[\s/._:-]/

/**
 * Looks for the query's characters in their order, each at its first place. Beginnings of words count most, then
 * characters that follow each other, then those in a path's last part. Null when one is missing.
 */
export function fuzzyScore(text: string, query: string): FuzzyMatch | null {
  if (!query) return NONE
  const lower = text.toLowerCase()
  const wanted = query.toLowerCase()
  const hits: number[] = []
  let last = -2
  for (let at = 0; at < wanted.length; at++) {
    if (wanted[at] === ' ') continue
    last = lower.indexOf(wanted[at]!, Math.max(0, last + 1))
    if (last < 0) return null
    hits.push(last)
  }
  return { score: scoreOf(text, hits), hits }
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
  const before = text[at - 1]
  if (before === undefined || BEFORE_WORD.test(before)) return true
  const here = text[at]!
  return before >= 'a' && before <= 'z' && here >= 'A' && here <= 'Z'
}
