import { focusHolders, frontModal, onModalsClosed } from './layers.ts'

const FOCUSABLE =
  'button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), a[href], [tabindex]:not([tabindex="-1"])'

let focusBeforeModal: HTMLElement | undefined

/** Where the focus was last inside a sheet: what was pressed there may be gone since, or disabled. */
let lastStop: { sheet: Element; at: number } | undefined

/** What can take the focus inside a sheet, in order. */
function focusables(sheet: Element): HTMLElement[] {
  return [...sheet.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((el) => el.tabIndex !== -1 && isRendered(el))
}

function isRendered(el: Element): boolean {
  // The first test spares a layout: most sheets are in the page all the time, hidden.
  return !el.closest('[hidden]') && el.getClientRects().length > 0
}

/** Keeps Tab inside the modal sheet in front, or inside what was opened over it. */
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

/** Holds the focus inside modal sheets from now on, and gives it back when the last one closes. */
export function startModalFocus(): void {
  document.addEventListener('focusin', ({ target }) => {
    const holders = focusHolders()
    const front = holders.at(-1)
    const sheet = holders.findLast((el) => el.contains(target as Node))
    if (!front) focusBeforeModal = target as HTMLElement
    else if (sheet) lastStop = { sheet, at: Math.max(0, focusables(sheet).indexOf(target as HTMLElement)) }
    else (focusables(front)[0] ?? (front as HTMLElement)).focus({ preventScroll: true })
  })
  // Whoever closed it may go on to focus something else.
  onModalsClosed(() => queueMicrotask(giveFocusBack))
  document.addEventListener('focusout', ({ target }) => {
    if (!(target as Element).closest('#findbar, aside')) return
    setTimeout(() => {
      if (document.activeElement !== document.body || frontModal()) return
      // So that the diff's keys go on working when what had the focus is gone.
      const diff = document.querySelector<HTMLElement>('#pane .diff[data-diff]')
      if (diff) diff.focus({ preventScroll: true })
      // The header of a walkthrough's step is for the arrows.
      else if (!(target as Element).isConnected) tabFrom(document.querySelector<HTMLElement>('#pane > :not(.walkhead)'))
    })
  })
}

/** Has Tab go on inside an element, without giving it the focus: single keys work on as before. */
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

/** What has just been hidden keeps the focus until the page is painted. */
function focusIsLost(): boolean {
  const focused = document.activeElement
  return !focused || focused === document.body || !isRendered(focused)
}
