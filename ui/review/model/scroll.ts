import { byId } from '../../kit/markup/elements.ts'
import { focusEnd } from '../../kit/move-focus.ts'

/** Room between a row and the pane's edges when the pane scrolls to it. */
const MARGIN = 48

/** The row under the cursor: to look for it in a large diff takes long. */
let cursor: HTMLElement | null = null

/** The diff in the pane. */
export function currentDiff(): HTMLElement | null {
  return document.querySelector<HTMLElement>('#pane .diff[data-diff]')
}

/** The row under the cursor of the pane's diff. */
export function cursorRow(): HTMLElement | null {
  return cursor?.isConnected ? cursor : null
}

/** Where in the window the pane shows what it scrolls: below what sticks to its top. */
export function scrolledArea(): { top: number; bottom: number } {
  const pane = byId('pane')
  const { top, bottom } = pane.getBoundingClientRect()
  const stuck = [...pane.children].filter((strip) => strip.matches('.walkhead, .reaches, .attn'))
  // In full screen one of them stands above the pane.
  const inPane = stuck.filter((strip) => strip.getBoundingClientRect().bottom > top)
  return { top: top + inPane.reduce((sum, strip) => sum + strip.clientHeight, 0), bottom }
}

/** Scrolls the pane only as far as needed, clear of what sticks to its top. */
export function scrollIntoPane(el: Element): void {
  // The list of conversations scrolls by itself.
  const list = el.closest('#atl')
  const scroller = list ?? byId('pane')
  const area = list?.getBoundingClientRect() ?? scrolledArea()
  const top = area.top + MARGIN
  const bottom = area.bottom - MARGIN
  const at = el.getBoundingClientRect()
  if (at.top < top) scroller.scrollTop -= top - at.top
  // A tall element never loses its top.
  else if (at.bottom > bottom) scroller.scrollTop += Math.min(at.bottom - bottom, at.top - top)
}

/** Puts the person into the composer, behind what is there. */
export function focusComposer(): void {
  const field = focusEnd('ctext')
  if (field) scrollIntoPane(field.closest('.composer')!)
}

/** Shows the cursor on a row, or on none. */
export function moveCursorTo(row: HTMLElement | null): void {
  cursor?.classList.remove('cur')
  row?.classList.add('cur')
  cursor = row
}
