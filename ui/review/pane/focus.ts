import { byId } from '../../kit/markup/elements.ts'
import { rememberFocus } from '../../kit/remember-focus.ts'
import { currentDiff } from '../model/scroll.ts'
import { panelFlags } from '../model/state.ts'

const HOLD_MS = 1500

/** What in the pane can be walked through with the keyboard. */
const PANEL_ROW_SELECTOR = '.hrow, .urow, .irow, .erow, .loc, .iloc, [data-chain]'

/** The pane's rows that can take the focus, in order. */
export function panelRows(): HTMLElement[] {
  return [...byId('pane').querySelectorAll<HTMLElement>(PANEL_ROW_SELECTOR)].filter((row) => row.checkVisibility())
}

/** Has the pane take the focus when it is drawn next, if that is soon. */
export function takeFocus(): void {
  panelFlags.panelHoldUntil = Date.now() + HOLD_MS
  panelFlags.panelFocused = false
}

/** Brings the focus into the pane if it was asked for and nobody is at work elsewhere. */
export function handFocus(): void {
  if (Date.now() >= panelFlags.panelHoldUntil) return
  const focused = document.activeElement
  const nowhere = !focused || focused === document.body
  if (!nowhere && panelFlags.panelFocused) return
  if (focused?.closest('.diff, input, textarea, [role=dialog]')) return
  const next = currentDiff() ?? panelRows()[0] ?? byId('tabs').querySelector<HTMLElement>('.on')
  next?.focus({ preventScroll: true })
  // While a change is loaded the pane has nothing that takes it: then the next drawing counts.
  panelFlags.panelFocused = document.activeElement === next
}

/** Scrolls what has the focus to where its writer looks. */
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
 * Runs a drawing of the pane, which may move a conversation, fold it or take away the button that was pressed. Whoever writes
 * in the conversation goes on writing; others keep their focus in it.
 */
export function keepThread(run: () => void): void {
  const had = document.activeElement
  const { cid, thread = cid } = had?.closest<HTMLElement>('.tcard, .tline')?.dataset ?? {}
  const goOnWriting = had?.matches('textarea') ? rememberFocus() : undefined
  const at = goOnWriting && had!.getBoundingClientRect()
  run()
  const isLost = document.activeElement === document.body
  if (isLost) goOnWriting?.()
  // Whoever has scrolled away from the text that they write is reading: then the diff stays where it is.
  if (at && (isLost || isInSight(at))) stayAt(at.top)
  if (!thread || document.activeElement !== document.body) return
  const id = CSS.escape(thread)
  const found = byId('pane').querySelector<HTMLElement>(`.tcard[data-cid="${id}"], .tline[data-thread="${id}"]`)
  // One that was deleted leaves the person among the others.
  const now = found ?? document.getElementById('atl')
  now?.focus({ preventScroll: true })
}
