import { addTo } from '../../../common/group-by.ts'
import { pairLines } from '../../../common/pair-lines.ts'
import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'

type Side = 'newNo' | 'oldNo'

/** Maps a line number to the one after an edit, or undefined if the line was deleted. */
export type Moved = (line: number) => number | undefined

/** Compares two diffs of a file, from before and after an edit. */
export function movedLines(before: readonly DiffHunk[], after: readonly DiffHunk[]): Moved {
  const was = numbered(before, 'oldNo')
  const is = numbered(after, 'oldNo')
  const isSameBase = was.every((line, no) => (is[no] ?? line).text === line.text)
  return isSameBase ? movedByBase(before, after, is) : movedByText(before, after)
}

/** Sparse array, indexed by line number. */
type Numbered = readonly (DiffLine | undefined)[]

function numbered(hunks: readonly DiffHunk[], side: Side): DiffLine[] {
  const found: DiffLine[] = []
  for (const { lines } of hunks) for (const line of lines) if (line[side]) found[line[side]] = line
  return found
}

/** If the base is the same, unchanged lines are matched by their base line number, and added lines by their text. */
function movedByBase(before: readonly DiffHunk[], after: readonly DiffHunk[], is: Numbered): Moved {
  const was: Numbered = numbered(before, 'newNo')
  const isAdded = ({ t }: DiffLine) => t === '+'
  const added = movedTexts(before, after, isAdded)
  const [spansBefore, spansAfter] = [before.map(spanOf), after.map(spanOf)]
  return (line) => {
    const known = was[line]
    if (known && isAdded(known)) return added[line]
    const old = known?.oldNo ?? across(spansBefore, line, 'newNo')
    const there = is[old]
    return there ? there.newNo : across(spansAfter, old, 'oldNo')
  }
}

/** The first line of a hunk on each side, and the number of lines it adds. */
type Span = Record<Side | 'more', number>

function spanOf({ lines, newStart, oldStart }: DiffHunk): Span {
  // If a side has no lines, the hunk header names the line before it.
  const first = (side: Side, start: number) => lines.find((line) => line[side])?.[side] ?? start + 1
  const count = (t: string) => lines.filter((line) => line.t === t).length
  return { newNo: first('newNo', newStart), oldNo: first('oldNo', oldStart), more: count('+') - count('-') }
}

/** Translates the number of a line outside of all hunks to the other side. */
function across(spans: readonly Span[], no: number, side: Side): number {
  let offset = 0
  for (const span of spans) {
    if (span[side] > no) break
    offset += span.more
  }
  return side === 'newNo' ? no - offset : no + offset
}

/**
 * If the base is a different one, all lines are matched by their text. Lines outside of all hunks keep their distance to the
 * nearest known line above.
 */
function movedByText(before: readonly DiffHunk[], after: readonly DiffHunk[]): Moved {
  const was: Numbered = numbered(before, 'newNo')
  const moved = movedTexts(before, after, ({ newNo }) => newNo !== undefined)
  return (line) => {
    if (was[line]) return moved[line]
    const above = moved.findLastIndex((now, no) => now !== undefined && no < line)
    return above < 0 ? line : line + moved[above]! - above
  }
}

/** Matches lines by text. Returns new line numbers by old ones. */
function movedTexts(
  before: readonly DiffHunk[],
  after: readonly DiffHunk[],
  isMeant: (line: DiffLine) => boolean,
): readonly (number | undefined)[] {
  const meant = (hunks: readonly DiffHunk[]) => hunks.flatMap(({ lines }) => lines.filter(isMeant))
  const [was, is] = [meant(before), meant(after)]
  const textOf = ({ text }: DiffLine) => text
  const moved: number[] = []
  for (const [at, now] of sameLines(was.map(textOf), is.map(textOf)).entries()) {
    if (now >= 0) moved[was[at]!.newNo!] = is[now]!.newNo!
  }
  return moved
}

/** Text that occurs more often isn't matched. */
const MOST_PLACES = 50

/**
 * Returns the new index of each line, or -1. First matches lines in order, then looks for the remaining ones elsewhere, as
 * moved lines.
 */
function sameLines(was: readonly string[], is: readonly string[]): Int32Array {
  const places = pairLines(was, is)
  const taken = new Uint8Array(is.length)
  for (const now of places) if (now >= 0) taken[now] = 1
  const free = new Map<string, number[]>()
  for (const [now, text] of is.entries()) if (!taken[now] && text.trim()) addTo(free, text, now)
  if (free.size === 0) return places
  for (const [at, text] of was.entries()) {
    const found = places[at]! < 0 ? free.get(text) : undefined
    if (!found?.length || found.length > MOST_PLACES) continue
    const nearest = found.reduce((best, now) => (Math.abs(now - at) < Math.abs(best - at) ? now : best))
    found.splice(found.indexOf(nearest), 1)
    places[at] = nearest
  }
  return places
}
