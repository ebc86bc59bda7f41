import type { DiffLine } from '../../../common/records/diff.ts'
import { byId } from '../../kit/markup/elements.ts'
import { currentDiff } from '../model/scroll.ts'
import { rowOf, rowsIn } from './blocks.ts'
import type { DiffBody } from './markup.ts'

/** A visible line, and its top edge in the window, in pixels. */
interface Place {
  line: DiffLine
  top: number
}

/** Returns the longest visible line, since an edit is least likely to remove it. */
export function placeInSight({ blocks }: DiffBody): Place | undefined {
  const diff = currentDiff()
  const pane = byId('pane')
  // Stay at the top, to show what is added there.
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

/** Scrolls the pane so that a row is where the line was. */
export function returnTo({ top }: Place, key: string): void {
  const row = rowOf(currentDiff()!.firstElementChild!, key)
  if (row) byId('pane').scrollTop += row.getBoundingClientRect().top - top
}
