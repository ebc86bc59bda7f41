import type { DiffLine } from '../../common/records/diff.ts'
import { sameEnds } from '../kit/same-ends.ts'

/** The start and the exclusive end of a part of a line. */
export type Range = readonly [from: number, to: number]

/** Lines that differ in a larger share of their characters count as different lines, not as an edit. */
const REWRITTEN = 0.7

/**
 * Returns the edited part of each line, by its index in the hunk. Compares each removed line with the corresponding
 * added one.
 */
export function changedRanges(lines: readonly DiffLine[]): ReadonlyMap<number, Range> {
  const ranges = new Map<number, Range>()
  for (const [before, after] of linePairs(lines)) {
    const edit = editBetween(withoutReturn(lines[before]!.text), withoutReturn(lines[after]!.text))
    if (!edit) continue
    ranges.set(before, edit[0])
    ranges.set(after, edit[1])
  }
  return ranges
}

/** Browsers show a carriage return as a line break, so remove it before you show a line. */
export function withoutReturn(text: string): string {
  return text.endsWith('\r') ? text.slice(0, -1) : text
}

/** Yields the indexes of each removed line and the added line that replaces it. */
export function* linePairs(lines: readonly DiffLine[]): Generator<[before: number, after: number]> {
  for (let at = 0; at < lines.length; ) {
    const added = endOfRun(lines, at, '-')
    const end = endOfRun(lines, added, '+')
    for (let pair = 0; pair < Math.min(added - at, end - added); pair++) yield [at + pair, added + pair]
    at = Math.max(end, at + 1)
  }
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

/** Extends a range to whole characters, since an emoji takes two code units. */
function wholeCharacters(text: string, from: number, to: number): Range {
  if (from === to) return [from, to]
  const splits = (at: number) => at > 0 && text.codePointAt(at - 1)! > 0xffff
  return [splits(from) ? from - 1 : from, splits(to) ? to + 1 : to]
}
