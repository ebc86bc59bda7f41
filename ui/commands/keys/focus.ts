import { panelRows } from '../../review/pane/focus.ts'

/** What has the focus; nothing when only the page itself has it. */
export function focused(): Element | null {
  const { activeElement } = document
  return activeElement === document.body ? null : activeElement
}

export function inField(): boolean {
  const el = focused()
  const isField = el !== null && (el.matches('input, textarea, select') || (el as HTMLElement).isContentEditable)
  // One that was just closed has the focus until the next frame.
  return isField && el.checkVisibility()
}

/** The focus is on the element with one of these ids itself. */
export function isFocused(...ids: string[]): boolean {
  return ids.includes(focused()?.id ?? '')
}

export function inDiff(): boolean {
  return Boolean(focused()?.closest('#pane .diff[data-diff]'))
}

/** Enter and Space press what has the focus. */
export function onButton(): boolean {
  return Boolean(focused()?.closest('button, summary, [role=button]'))
}

export function onLink(): boolean {
  return Boolean(focused()?.closest('a[href]'))
}

/** The conversation in the pane that has the focus. */
export function focusedCard(): HTMLElement | null {
  return focused()?.closest<HTMLElement>('#pane .tcard[data-cid]') ?? null
}

/** The point in the explain sheet that has the focus. */
export function focusedCheck(): HTMLElement | null {
  return focused()?.closest<HTMLElement>('[data-xi]') ?? null
}

/** One of the pane's rows has the focus. They aren't looked for otherwise: that takes long in a large diff. */
export function onPanelRow(): boolean {
  const el = focused()
  return Boolean(el?.matches('#pane :not(.diff)')) && panelRows().includes(el as HTMLElement)
}
