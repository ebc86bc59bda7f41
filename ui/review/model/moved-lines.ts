import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'

type Side = 'newNo' | 'oldNo'

/**
 * Says where each line of a file stands after another edit, given its hunks before and after that; undefined for one
 * that has gone. Both compare with the same base.
 */
export function movedLines(
  before: readonly DiffHunk[],
  after: readonly DiffHunk[],
): (line: number) => number | undefined {
  const added = [before, after].map((hunks) => hunks.flatMap(({ lines }) => lines.filter(({ t }) => t === '+')))
  const [was, is] = added as [DiffLine[], DiffLine[]]
  return (line) => {
    const at = was.findIndex(({ newNo }) => newNo === line)
    if (at >= 0) return sameAdded(was, at, is)?.newNo
    const old = across(before, line, 'newNo', 'oldNo')
    return old && across(after, old, 'oldNo', 'newNo')
  }
}

/** An unchanged line's number on the other side. */
function across(hunks: readonly DiffHunk[], no: number, from: Side, to: Side): number | undefined {
  let offset = 0
  for (const { lines, newStart, oldStart } of hunks) {
    const first = lines.find((line) => line[from])?.[from] ?? (from === 'newNo' ? newStart : oldStart) + 1
    if (first > no) break
    const same = lines.find((line) => line[from] === no)
    if (same) return same[to]
    const count = (side: Side) => lines.filter((line) => line[side]).length
    offset += count(to) - count(from)
  }
  return no + offset
}

/** An edit leaves the lines above and below it as they were; in between the same text counts. */
function sameAdded(was: readonly DiffLine[], at: number, is: readonly DiffLine[]): DiffLine | undefined {
  const grown = is.length - was.length
  const isSame = (place: number, shift: number) => is[place + shift]?.text === was[place]!.text
  const above = was.findIndex((_, place) => !isSame(place, 0))
  if (above < 0 || at < above) return is[at]
  const below = was.findLastIndex((_, place) => !isSame(place, grown))
  if (at > below) return is[at + grown]
  const places = is.flatMap(({ text }, place) => (text === was[at]!.text ? place : []))
  const away = (place: number) => Math.min(Math.abs(place - at), Math.abs(place - at - grown))
  return is[places.sort((a, b) => away(a) - away(b))[0] ?? -1]
}
