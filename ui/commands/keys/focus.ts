import { panelRows } from '../../review/pane/focus.ts'

/** Returns the focused element, or null if there is none. */
export function focused(): Element | null {
  const { activeElement } = document
  return activeElement === document.body ? null : activeElement
}

export function inField(): boolean {
  const el = focused()
  const isField = el !== null && (el.matches('input, textarea, select') || (el as HTMLElement).isContentEditable)
  // A field that was just closed keeps the focus until the next frame.
  return isField && el.checkVisibility()
}

/** Whether an element with one of these ids has the focus itself. */
export function isFocused(...ids: string[]): boolean {
  return ids.includes(focused()?.id ?? '')
}

export function inDiff(): boolean {
  return Boolean(focused()?.closest('#pane .diff[data-diff]'))
}

/** Whether the focus is on a button, which Enter and Space would press. */
export function onButton(): boolean {
  return Boolean(focused()?.closest('button, summary, [role=button]'))
}

export function onLink(): boolean {
  return Boolean(focused()?.closest('a[href]'))
}

/** Returns the comment in the pane that contains the focus. */
export function focusedCard(): HTMLElement | null {
  return focused()?.closest<HTMLElement>('#pane .tcard[data-cid]') ?? null
}

/** Returns the point of an explanation that contains the focus. */
export function focusedCheck(): HTMLElement | null {
  return focused()?.closest<HTMLElement>('[data-xi]') ?? null
}

/**
 * Whether the focus is on a row of the pane. Tests the element first, since finding all rows is slow in a large diff.
 */
export function onPanelRow(): boolean {
  const el = focused()
  return Boolean(el?.matches('#pane :not(.diff)')) && panelRows().includes(el as HTMLElement)
}
