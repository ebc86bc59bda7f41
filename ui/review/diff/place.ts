import type { DiffLine } from '../../../common/records/diff.ts'
import { byId } from '../../kit/markup/elements.ts'
import { currentDiff } from '../model/scroll.ts'
import { rowOf, rowsIn } from './blocks.ts'
import type { DiffBody } from './markup.ts'
import { rowKey } from './rows.ts'

/** A line in sight, and where it stands in the window. */
interface Place {
  line: DiffLine
  top: number
}

/** Of the lines in sight the longest one: it is found again most surely, also where lines came and went above it. */
export function placeInSight({ blocks }: DiffBody): Place | undefined {
  const diff = currentDiff()
  const pane = byId('pane')
  // Whoever is at the top sees what comes there.
  if (!diff || pane.scrollTop === 0) return undefined
  const { top, bottom } = pane.getBoundingClientRect()
  const drawn = [...blocks.values()]
  let place: Place | undefined
  for (const [at, block] of diff.querySelectorAll('.rows').entries()) {
    const area = block.getBoundingClientRect()
    if (area.bottom < top) continue
    if (area.top > bottom) break
    for (const [row, el] of rowsIn(block).entries()) {
      const line = drawn[at]!.lines[row]!
      const box = el.getBoundingClientRect()
      const inSight = box.top >= top && box.bottom <= bottom
      if (inSight && (!place || line.text.length > place.line.text.length)) place = { line, top: box.top }
    }
  }
  return place
}

/** Scrolls the pane so that the line stands where it stood. */
export function returnTo({ line, top }: Place, { blocks }: DiffBody): void {
  const now = sameLine(line, blocks)
  const row = now && rowOf(currentDiff()!.firstElementChild!, rowKey(now))
  if (row) byId('pane').scrollTop += row.getBoundingClientRect().top - top
}

/** The line with the same text that is the nearest. */
function sameLine(line: DiffLine, blocks: DiffBody['blocks']): DiffLine | undefined {
  const numberOf = ({ newNo, oldNo }: DiffLine) => newNo ?? oldNo!
  const away = (other: DiffLine) => Math.abs(numberOf(other) - numberOf(line))
  let found: DiffLine | undefined
  for (const { lines } of blocks.values()) {
    for (const other of lines) if (other.text === line.text && !(found && away(found) <= away(other))) found = other
  }
  return found
}
