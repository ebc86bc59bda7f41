import { addTo } from '../../../common/group-by.ts'
import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'

type Side = 'newNo' | 'oldNo'

/** Says where each line of a file stands after an edit; undefined for one that has gone. */
export type Moved = (line: number) => number | undefined

/** The same, given the file's hunks before and after that. */
export function movedLines(before: readonly DiffHunk[], after: readonly DiffHunk[]): Moved {
  const was = numbered(before, 'oldNo')
  const is = numbered(after, 'oldNo')
  const isSameBase = was.every((line, no) => (is[no] ?? line).text === line.text)
  return isSameBase ? movedByBase(before, after, is) : movedByText(before, after)
}

/** Lines by their numbers on one side. */
type Numbered = readonly (DiffLine | undefined)[]

function numbered(hunks: readonly DiffHunk[], side: Side): DiffLine[] {
  const found: DiffLine[] = []
  for (const { lines } of hunks) for (const line of lines) if (line[side]) found[line[side]] = line
  return found
}

/** An unchanged line goes by its number in the base, and an added one by its text. */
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

/** The first line of a hunk on each side, and how many more it has on the new one. */
type Span = Record<Side | 'more', number>

function spanOf({ lines, newStart, oldStart }: DiffHunk): Span {
  // Without lines on a side, a hunk stands behind the one that it names.
  const first = (side: Side, start: number) => lines.find((line) => line[side])?.[side] ?? start + 1
  const count = (t: string) => lines.filter((line) => line.t === t).length
  return { newNo: first('newNo', newStart), oldNo: first('oldNo', oldStart), more: count('+') - count('-') }
}

/** The number on the other side of a line that no hunk has. */
function across(spans: readonly Span[], no: number, side: Side): number {
  let offset = 0
  for (const span of spans) {
    if (span[side] > no) break
    offset += span.more
  }
  return side === 'newNo' ? no - offset : no + offset
}

/** For a change with another base than before: a line in no hunk stays as far below the nearest known line above it. */
function movedByText(before: readonly DiffHunk[], after: readonly DiffHunk[]): Moved {
  const was: Numbered = numbered(before, 'newNo')
  const moved = movedTexts(before, after, ({ newNo }) => newNo !== undefined)
  return (line) => {
    if (was[line]) return moved[line]
    const above = moved.findLastIndex((now, no) => now !== undefined && no < line)
    return above < 0 ? line : line + moved[above]! - above
  }
}

/** Where lines of one kind are among those of the same kind now, by their numbers. */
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

/** What reads the same in more places can't be told apart. */
const MOST_PLACES = 50

/**
 * Finds the lines of a text in a later one: gives the position of each there, or -1. Edits leave the lines around them in
 * their order; what reads the same elsewhere was moved there.
 */
function sameLines(was: readonly string[], is: readonly string[]): Int32Array {
  const places = new Int32Array(was.length).fill(-1)
  pairRange(was, is, { from: 0, to: was.length, nowFrom: 0, nowTo: is.length }, places)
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

/** Some lines, and those that they may have become. */
interface Range {
  from: number
  to: number
  nowFrom: number
  nowTo: number
}

/** Pairs what reads the same at both ends, then around the lines that are there once before and after. */
function pairRange(was: readonly string[], is: readonly string[], range: Range, places: Int32Array): void {
  let { from, to, nowFrom, nowTo } = range
  while (from < to && nowFrom < nowTo && was[from] === is[nowFrom]) places[from++] = nowFrom++
  while (from < to && nowFrom < nowTo && was[to - 1] === is[nowTo - 1]) places[--to] = --nowTo
  if (from === to || nowFrom === nowTo) return
  const anchors = inOrder(onceInBoth(was, is, { from, to, nowFrom, nowTo }))
  if (anchors.length === 0) return
  for (const [at, now] of [...anchors, [to, nowTo] as const]) {
    pairRange(was, is, { from, to: at, nowFrom, nowTo: now }, places)
    if (at < to) places[at] = now
    from = at + 1
    nowFrom = now + 1
  }
}

type Pair = readonly [at: number, now: number]

function onceInBoth(was: readonly string[], is: readonly string[], { from, to, nowFrom, nowTo }: Range): Pair[] {
  const places = (texts: readonly string[], start: number, end: number) => {
    const found = new Map<string, number>()
    for (let at = start; at < end; at++) found.set(texts[at]!, found.has(texts[at]!) ? -1 : at)
    return found
  }
  const later = places(is, nowFrom, nowTo)
  return [...places(was, from, to)].flatMap(([text, at]): Pair[] => {
    const now = later.get(text) ?? -1
    return at >= 0 && now >= 0 ? [[at, now]] : []
  })
}

/** The longest row of pairs that are in the same order before and after. */
function inOrder(pairs: readonly Pair[]): Pair[] {
  // By length, the pair with which the best row ends; and for each pair, the one before it in its row.
  const ends: number[] = []
  const previous: number[] = []
  for (const [index, [, now]] of pairs.entries()) {
    let length = ends.length
    while (length > 0 && pairs[ends[length - 1]!]![1] > now) length--
    previous[index] = ends[length - 1] ?? -1
    ends[length] = index
  }
  const row: Pair[] = []
  for (let index = ends.at(-1) ?? -1; index >= 0; index = previous[index]!) row.push(pairs[index]!)
  return row.reverse()
}
