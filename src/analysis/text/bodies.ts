import { addTo } from '../../../common/group-by.ts'
import { oncePer } from '../../base/once.ts'
import type { Declared } from '../../packs/contract.ts'

/** A function, or what else is declared, with its end. */
export interface Body extends Declared {
  /** The line after it. */
  end: number
}

// No person writes so many into one file, and much of what is asked about a line goes through all of them.
const MOST_DECLARED = 3000

export const bodiesOf = (lines: readonly string[], declared: readonly Declared[]): Body[] =>
  declared.slice(0, MOST_DECLARED).map((each) => ({ ...each, end: endOfBody(lines, each.line) }))

const LINES_TOGETHER = 64

/** Gives the bodies around a line; of many, only those that lie near it are looked at. */
export const bodiesAround = oncePer((bodies: readonly Body[]) => {
  const near = new Map<number, Body[]>()
  const placeOf = (line: number) => Math.floor(line / LINES_TOGETHER)
  for (const body of bodies)
    for (let place = placeOf(body.line); place <= placeOf(body.end - 1); place++) addTo(near, place, body)
  return (at: number): Body[] => near.get(placeOf(at))?.filter(({ line, end }) => line <= at && at < end) ?? []
})

const indentOf = (line: string): number => line.search(/\S|$/)

const CLOSES = /^\s*[)\]}>]/
const GOES_ON = /[([{:<]\s*$|=>\s*$/
const LONG_STRING = /`|"""|'''/g

/** The line after the body of a function, by the indentation. */
export function endOfBody(lines: readonly string[], line: number): number {
  const indent = indentOf(lines[line - 1] ?? '')
  // Text of several lines stands as far to the left as it likes.
  let inText = beginsText(lines[line - 1] ?? '')
  for (let at = line; at < lines.length; at++) {
    const text = lines[at]!
    const isText = inText
    if (beginsText(text)) inText = !inText
    if (isText || !text.trim() || indentOf(text) > indent) continue
    if (indentOf(text) < indent) return at + 1
    // Parameters close where the function began, and so does the body.
    if (CLOSES.test(text) && !GOES_ON.test(text)) return at + 2
    if (!CLOSES.test(text) && !/^\s*\{/.test(text)) return at + 1
  }
  // A file ends with blank lines, which are nobody's.
  let end = lines.length
  while (end > line && !lines[end - 1]!.trim()) end--
  return end + 1
}

/** Whether a line holds only one end of a string that goes over several lines. */
const beginsText = (line: string): boolean => (line.match(LONG_STRING)?.length ?? 0) % 2 === 1
