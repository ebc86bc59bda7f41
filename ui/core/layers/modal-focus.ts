import { focusHolders, frontModal, onModalsClosed } from './layers.ts'

const FOCUSABLE =
  'button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), a[href], [tabindex]:not([tabindex="-1"])'

let focusBeforeModal: HTMLElement | undefined

/** The last focused position in a sheet, for when the focused element is removed or disabled. */
let lastStop: { sheet: Element; at: number } | undefined

function focusables(sheet: Element): HTMLElement[] {
  return [...sheet.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((el) => el.tabIndex !== -1 && isRendered(el))
}

function isRendered(el: Element): boolean {
  // Check `hidden` first to avoid a layout: most sheets are always in the page, but hidden.
  return !el.closest('[hidden]') && el.getClientRects().length > 0
}

/** Keeps Tab within the frontmost modal sheet or a layer above it. */
export function trapTab(event: KeyboardEvent): void {
  if (event.key !== 'Tab') return
  const holders = focusHolders()
  const sheet = holders.findLast((el) => el.contains(document.activeElement)) ?? holders.at(-1)
  const stops = sheet ? focusables(sheet) : []
  if (!stops.length) return
  const at = stops.indexOf(document.activeElement as HTMLElement)
  const leaves = at < 0 || (event.shiftKey ? at === 0 : at === stops.length - 1)
  if (!leaves) return
  event.preventDefault()
  const from = at < 0 && lastStop && lastStop.sheet === sheet ? lastStop.at : 0
  stops.at(event.shiftKey ? from - 1 : Math.min(from, stops.length - 1))!.focus()
}

/** Keeps the focus within modal sheets, and restores it when the last one is closed. */
export function startModalFocus(): void {
  document.addEventListener('focusin', ({ target }) => {
    const holders = focusHolders()
    const front = holders.at(-1)
    const sheet = holders.findLast((el) => el.contains(target as Node))
    if (!front) focusBeforeModal = target as HTMLElement
    else if (sheet) lastStop = { sheet, at: Math.max(0, focusables(sheet).indexOf(target as HTMLElement)) }
    else (focusables(front)[0] ?? (front as HTMLElement)).focus({ preventScroll: true })
  })
  // Wait, because the code that closed the sheet may focus something else.
  onModalsClosed(() => queueMicrotask(giveFocusBack))
  document.addEventListener('focusout', ({ target }) => {
    if (!(target as Element).closest('#findbar, aside')) return
    setTimeout(() => {
      if (document.activeElement !== document.body || frontModal()) return
      // Focus the diff, so that its keys still work after the focused element was removed.
      const diff = document.querySelector<HTMLElement>('#pane .diff[data-diff]')
      if (diff) diff.focus({ preventScroll: true })
      // Skip the header of walkthroughs, which handles the arrow keys.
      else if (!(target as Element).isConnected) tabFrom(document.querySelector<HTMLElement>('#pane > :not(.walkhead)'))
    })
  })
}

/** Sets where Tab continues, without moving the focus, so that single-key shortcuts still work. */
function tabFrom(el: HTMLElement | null): void {
  if (!el || el.hasAttribute('tabindex')) return
  el.tabIndex = -1
  el.focus({ preventScroll: true })
  el.blur()
  el.removeAttribute('tabindex')
}

function giveFocusBack(): void {
  if (!frontModal() && focusIsLost() && focusBeforeModal?.isConnected) focusBeforeModal.focus({ preventScroll: true })
}

/** A hidden element keeps the focus until the next paint. */
function focusIsLost(): boolean {
  const focused = document.activeElement
  return !focused || focused === document.body || !isRendered(focused)
}
