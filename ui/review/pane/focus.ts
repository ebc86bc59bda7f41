import { byId } from '../../kit/markup/elements.ts'
import { rememberFocus } from '../../kit/remember-focus.ts'
import { currentDiff } from '../model/scroll.ts'
import { panelFlags } from '../model/state.ts'

const HOLD_MS = 1500

/** Rows of the pane that the user can reach with the keyboard. */
const PANEL_ROW_SELECTOR = '.hrow, .urow, .irow, .erow, .loc, .iloc, [data-chain]'

export function panelRows(): HTMLElement[] {
  return [...byId('pane').querySelectorAll<HTMLElement>(PANEL_ROW_SELECTOR)].filter((row) => row.checkVisibility())
}

/** Makes the pane take the focus at its next redraw, if that is soon. */
export function takeFocus(): void {
  panelFlags.panelHoldUntil = Date.now() + HOLD_MS
  panelFlags.panelFocused = false
}

/** Moves the focus into the pane if this was requested and the user isn't busy elsewhere. */
export function handFocus(): void {
  if (Date.now() >= panelFlags.panelHoldUntil) return
  const focused = document.activeElement
  const nowhere = !focused || focused === document.body
  if (!nowhere && panelFlags.panelFocused) return
  if (focused?.closest('.diff, input, textarea, [role=dialog]')) return
  const next = currentDiff() ?? panelRows()[0] ?? byId('tabs').querySelector<HTMLElement>('.on')
  next?.focus({ preventScroll: true })
  // While a change is loading, nothing in the pane can take the focus. Then the next redraw tries again.
  panelFlags.panelFocused = document.activeElement === next
}

/** Scrolls the focused text field back to its previous position in the window. */
function stayAt(top: number): void {
  const field = document.activeElement
  if (!field?.matches('#pane textarea')) return
  const scroller = field.closest('#atl') ?? byId('pane')
  scroller.scrollTop += field.getBoundingClientRect().top - top
}

function isInSight({ top, bottom }: DOMRect): boolean {
  const pane = byId('pane').getBoundingClientRect()
  return bottom > pane.top && top < pane.bottom
}

/**
 * Runs a redraw of the pane that may move a comment, fold it or remove the focused button. The focus stays in the
 * comment, and in its text field if the user was typing.
 */
export function keepThread(run: () => void): void {
  const had = document.activeElement
  const { cid, thread = cid } = had?.closest<HTMLElement>('.tcard, .tline')?.dataset ?? {}
  const goOnWriting = had?.matches('textarea') ? rememberFocus() : undefined
  const at = goOnWriting && had!.getBoundingClientRect()
  run()
  const isLost = document.activeElement === document.body
  if (isLost) goOnWriting?.()
  // Keep the text field in place, unless the user has scrolled away from it to read.
  if (at && (isLost || isInSight(at))) stayAt(at.top)
  if (!thread || document.activeElement !== document.body) return
  const id = CSS.escape(thread)
  const found = byId('pane').querySelector<HTMLElement>(`.tcard[data-cid="${id}"], .tline[data-thread="${id}"]`)
  // If the comment was deleted, focus the list that it was in.
  const now = found ?? document.getElementById('atl')
  now?.focus({ preventScroll: true })
}
