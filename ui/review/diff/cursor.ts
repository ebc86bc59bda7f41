/** The diff in the pane. */
export function currentDiff(): HTMLElement | null {
  return document.querySelector<HTMLElement>('#pane .diff[data-diff]')
}

/** Scrolls the pane only as far as needed, clear of what sticks to its top. */
export function scrollIntoPane(el: Element): void {
  el.scrollIntoView({ block: 'nearest' })
}
