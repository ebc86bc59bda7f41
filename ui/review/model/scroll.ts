import { byId } from '../../kit/elements.ts'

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

/** Scrolls the pane only as far as needed, clear of what sticks to its top. */
export function scrollIntoPane(el: Element): void {
  const pane = byId('pane')
  const box = pane.getBoundingClientRect()
  const stuck = [...pane.children].filter((strip) => strip.matches('.walkhead, .reaches, .attn'))
  const top = box.top + stuck.reduce((sum, strip) => sum + strip.clientHeight, 0) + MARGIN
  const bottom = box.bottom - MARGIN
  const at = el.getBoundingClientRect()
  if (at.top < top) pane.scrollTop -= top - at.top
  // A tall element never loses its top.
  else if (at.bottom > bottom) pane.scrollTop += Math.min(at.bottom - bottom, at.top - top)
}

/** Shows the cursor on a row, or on none. */
export function moveCursorTo(row: HTMLElement | null): void {
  cursor?.classList.remove('cur')
  row?.classList.add('cur')
  cursor = row
}
