import { byId } from '../../kit/markup/elements.ts'
import { focusEnd } from '../../kit/move-focus.ts'

/** Space between a row and the pane's edges after scrolling to it. */
const MARGIN = 48

/** The row with the cursor, because searching for it in a large diff is slow. */
let cursor: HTMLElement | null = null

export function currentDiff(): HTMLElement | null {
  return document.querySelector<HTMLElement>('#pane .diff[data-diff]')
}

export function cursorRow(): HTMLElement | null {
  return cursor?.isConnected ? cursor : null
}

/** Returns the part of the window in which the pane scrolls its content, below its sticky elements. */
export function scrolledArea(): { top: number; bottom: number } {
  const pane = byId('pane')
  const { top, bottom } = pane.getBoundingClientRect()
  const stuck = [...pane.children].filter((strip) => strip.matches('.walkhead, .reaches, .attn'))
  // In full screen, one of them is above the pane.
  const inPane = stuck.filter((strip) => strip.getBoundingClientRect().bottom > top)
  return { top: top + inPane.reduce((sum, strip) => sum + strip.clientHeight, 0), bottom }
}

/** Scrolls the pane as little as possible to show an element, or a place in it, below the sticky elements. */
export function scrollIntoPane(el: Element, place?: DOMRect): void {
  // The Agent tab's list scrolls separately.
  const list = el.closest('#atl')
  const scroller = list ?? byId('pane')
  const area = list?.getBoundingClientRect() ?? scrolledArea()
  const top = area.top + MARGIN
  const bottom = area.bottom - MARGIN
  const at = place ?? el.getBoundingClientRect()
  if (at.top < top) scroller.scrollTop -= top - at.top
  // Always show the top of a tall element.
  else if (at.bottom > bottom) scroller.scrollTop += Math.min(at.bottom - bottom, at.top - top)
}

export function focusComposer(): void {
  const field = focusEnd('ctext')
  if (field) scrollIntoPane(field.closest('.composer')!)
}

export function moveCursorTo(row: HTMLElement | null): void {
  cursor?.classList.remove('cur')
  cursor?.removeAttribute('role')
  cursor?.removeAttribute('aria-label')
  cursor = row
  if (!row) return
  row.classList.add('cur')
  // Screen readers read the row at the cursor, although the diff has the focus.
  row.role = 'group'
  row.ariaLabel = rowLabel(row)
  row.closest('.diff')!.ariaActiveDescendantElement = row
}

function rowLabel(row: HTMLElement): string {
  const { line } = row.dataset
  if (!line) return [...row.querySelectorAll('button')].map((button) => button.textContent).join(', ')
  const kind = row.matches('.a') ? 'Added line' : row.matches('.d') ? 'Removed line' : 'Line'
  const { textContent, dataset } = row.querySelector<HTMLElement>('.c')!
  return [`${kind} ${line}: ${textContent}`, dataset.end].filter(Boolean).join(', ')
}
