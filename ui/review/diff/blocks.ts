import type { DiffLine } from '../../../common/records/diff.ts'
import { draw, drawRows } from '../../kit/markup/draw.ts'
import { drawLater, drawNow } from '../../kit/markup/draw-later.ts'
import { html } from '../../kit/markup/html.ts'
import type { DiffBody, DrawnBlock } from './markup.ts'
import { rowKey } from './rows.ts'

/** The number of blocks that are drawn immediately. They fill any screen. */
const FIRST = 6

/** The block that an element shows, or will show once it is drawn. */
const blocks = new WeakMap<Element, DrawnBlock>()

/** Updates the rows of a diff. The first blocks and those with cards are drawn immediately, the others later. */
export function drawBody(body: Element, { rows }: DiffBody): void {
  drawRows(body, rows)
  let count = 0
  // Check what is visible before drawing anything, so that the browser computes styles only once.
  const changed = rows.flatMap(({ block }, at) => {
    if (!block) return []
    const el = body.children[at]!
    const before = blocks.get(el)
    const isFirst = count++ < FIRST
    if (before === block) return []
    const isNeeded = isFirst || block.hasCards || before?.hasCards
    return { el, block, isNeeded, isHidden: !isNeeded && isLeftOut(el.firstElementChild) }
  })
  for (const { el, block, isNeeded, isHidden } of changed) {
    blocks.set(el, block)
    // Hidden rows have no state to keep, and creating rows is much faster than changing them into others.
    if (isHidden) draw(el, html``)
    drawLater(el, block.content)
    if (isNeeded) drawNow(el)
  }
}

/** Whether the browser skips a row in its layout because it is off screen. */
function isLeftOut(row: Element | null): boolean {
  return row?.checkVisibility({ contentVisibilityAuto: true }) === false
}

interface KeyedRow {
  key: string
  isChange: boolean
}

/** Returns all rows from top to bottom, including those that aren't drawn yet. */
export function keyedRows(body: Element): KeyedRow[] {
  return [...body.children].flatMap((el): KeyedRow[] => {
    const key = el.getAttribute('data-ck')
    if (key) return [{ key, isChange: false }]
    return (blocks.get(el)?.lines ?? []).map((line) => ({ key: rowKey(line), isChange: line.t !== ' ' }))
  })
}

/** Returns the row with a key, and draws it first if necessary. */
export function rowOf(body: Element, key: string): HTMLElement | undefined {
  const no = Number(key.slice(2))
  const isMeant = (line: DiffLine) => (line.newNo ?? line.oldNo) === no && rowKey(line) === key
  for (const el of body.children) {
    const at = blocks.get(el)?.lines.findIndex(isMeant) ?? -1
    if (at >= 0) return rowsIn(el)[at]
    if (el.getAttribute('data-ck') === key) return el as HTMLElement
  }
  return undefined
}

/** Returns the rows of a block without the cards between them, and draws them first if necessary. */
export function rowsIn(block: Element): HTMLElement[] {
  drawNow(block)
  return [...block.querySelectorAll<HTMLElement>(':scope > .ln')]
}
