import type { DiffLine } from '../../common/records/diff.ts'
import { sameEnds } from '../kit/same-ends.ts'

/** Characters of a line, up to but not including the second. */
export type Range = readonly [from: number, to: number]

/** Beyond this share of the longer line, an edit is another line. */
const REWRITTEN = 0.7

/** What an edit changed within its lines, by their position in the hunk: a removed line is held against the added one. */
export function changedRanges(lines: readonly DiffLine[]): ReadonlyMap<number, Range> {
  const ranges = new Map<number, Range>()
  for (let at = 0; at < lines.length; ) {
    const added = endOfRun(lines, at, '-')
    const end = endOfRun(lines, added, '+')
    for (let pair = 0; pair < Math.min(added - at, end - added); pair++) {
      const edit = editBetween(lines[at + pair]!.text, lines[added + pair]!.text)
      if (!edit) continue
      ranges.set(at + pair, edit[0])
      ranges.set(added + pair, edit[1])
    }
    at = Math.max(end, at + 1)
  }
  return ranges
}

function endOfRun(lines: readonly DiffLine[], from: number, kind: DiffLine['t']): number {
  let at = from
  while (lines[at]?.t === kind) at++
  return at
}

function editBetween(before: string, after: string): [Range, Range] | undefined {
  const longer = Math.max(before.length, after.length)
  const [start, tail] = sameEnds(before, after)
  const changed = longer - start - tail
  if (changed <= 0 || changed >= REWRITTEN * longer) return undefined
  return [wholeCharacters(before, start, before.length - tail), wholeCharacters(after, start, after.length - tail)]
}

/** An emoji takes two places of a text, and is marked as a whole. */
function wholeCharacters(text: string, from: number, to: number): Range {
  if (from === to) return [from, to]
  const splits = (at: number) => at > 0 && text.codePointAt(at - 1)! > 0xffff
  return [splits(from) ? from - 1 : from, splits(to) ? to + 1 : to]
}
