import type { DiffLine } from '../../../common/records/diff.ts'
import { draw, drawRows } from '../../kit/markup/draw.ts'
import { drawLater, drawNow } from '../../kit/markup/draw-later.ts'
import { html } from '../../kit/markup/html.ts'
import type { DiffBody, DrawnBlock } from './markup.ts'
import { rowKey } from './rows.ts'

/** So many blocks are there at once, which is more than any screen shows. */
const FIRST = 6

/** What each element shows, or will when it is drawn. */
const blocks = new WeakMap<Element, DrawnBlock>()

/** Brings the rows of a diff up to date: those of a large one bit by bit, but for what people read or write in it. */
export function drawBody(body: Element, { rows }: DiffBody): void {
  drawRows(body, rows)
  let count = 0
  // All is asked before anything is drawn: so styles are worked out once.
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
    // There is nothing to keep, and rows are made anew far more quickly than others become them.
    if (isHidden) draw(el, html``)
    drawLater(el, block.content)
    if (isNeeded) drawNow(el)
  }
}

/** The browser doesn't lay it out, since it is out of sight. */
function isLeftOut(row: Element | null): boolean {
  return row?.checkVisibility({ contentVisibilityAuto: true }) === false
}

/** A row that the cursor can be on. */
interface KeyedRow {
  key: string
  isChange: boolean
}

/** All of them from top to bottom, also those that aren't drawn yet. */
export function keyedRows(body: Element): KeyedRow[] {
  return [...body.children].flatMap((el): KeyedRow[] => {
    const key = el.getAttribute('data-ck')
    if (key) return [{ key, isChange: false }]
    return (blocks.get(el)?.lines ?? []).map((line) => ({ key: rowKey(line), isChange: line.t !== ' ' }))
  })
}

/** The row with a key, which is drawn for it if need be. */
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

/** The rows of a block's lines, without the cards among them. */
export function rowsIn(block: Element): HTMLElement[] {
  drawNow(block)
  return [...block.querySelectorAll<HTMLElement>(':scope > .ln')]
}
