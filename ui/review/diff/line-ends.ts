import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import { linePairs, withoutReturn } from '../../text/word-marks.ts'

const NONE = 'No line break'

function endOf({ text, unended }: DiffLine): string {
  if (unended) return NONE
  return text.endsWith('\r') ? 'CRLF' : 'LF'
}

/** Returns labels for lines with another ending than before, by index. Without them, both lines would look the same. */
export function changedEnds(lines: readonly DiffLine[]): ReadonlyMap<number, string> {
  const labels = new Map<number, string>()
  for (const [before, after] of linePairs(lines)) {
    const ends = [endOf(lines[before]!), endOf(lines[after]!)] as const
    if (ends[0] === ends[1]) continue
    // Most lines end with a line break, so a label for it would only confuse.
    const isBreak = ends.includes(NONE)
    if (!isBreak || ends[0] === NONE) labels.set(before, ends[0])
    if (!isBreak || ends[1] === NONE) labels.set(after, ends[1])
  }
  return labels
}

/** Describes how a change affects line endings. Returns undefined if it doesn't, or only those of some lines. */
export function endsNote(hunks: readonly DiffHunk[]): string | undefined {
  const only = onlyEnds(hunks)
  if (only) return only
  const [before, after] = [commonEnd(hunks, '-'), commonEnd(hunks, '+')]
  return before && after && before !== after ? `Line endings changed as well, from ${before} to ${after}` : undefined
}

/** Returns how all removed or added lines end, or undefined if they differ. */
function commonEnd(hunks: readonly DiffHunk[], sign: '-' | '+'): string | undefined {
  const lines = hunks.flatMap((hunk) => hunk.lines.filter(({ t, unended }) => t === sign && !unended))
  const ends = new Set(lines.map(endOf))
  return ends.size === 1 ? [...ends][0] : undefined
}

/** Describes a change that affects nothing but line endings. */
function onlyEnds(hunks: readonly DiffHunk[]): string | undefined {
  const found = new Set<string>()
  for (const { lines } of hunks) {
    let paired = 0
    for (const pair of linePairs(lines)) {
      const [before, after] = pair.map((at) => lines[at]!) as [DiffLine, DiffLine]
      if (withoutReturn(before.text) !== withoutReturn(after.text)) return undefined
      found.add(`from ${endOf(before)} to ${endOf(after)}`)
      paired += 2
    }
    if (paired < lines.filter(({ t }) => t !== ' ').length) return undefined
  }
  const [ends] = found
  if (ends === undefined) return undefined
  if (found.size > 1) return 'Only line endings changed'
  if (!ends.includes(NONE)) return `Only line endings changed, ${ends}`
  return `Only the line break at the end of the file was ${ends.startsWith(`from ${NONE}`) ? 'added' : 'removed'}`
}
