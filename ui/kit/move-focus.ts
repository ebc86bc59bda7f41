/** Moves the focus by one item, or to the first one if none has it. Returns the focused item. */
export function moveFocus(items: readonly HTMLElement[], step: 1 | -1, { wrap = false } = {}): HTMLElement | undefined {
  // Items can be nested.
  const at = items.findLastIndex((item) => item.contains(document.activeElement))
  const wanted = at < 0 ? 0 : at + step
  const last = items.length - 1
  const next = items.at(wrap ? wanted % items.length : Math.max(0, Math.min(wanted, last)))
  next?.focus({ preventScroll: true })
  next?.scrollIntoView({ block: 'nearest' })
  return next
}

/** Focuses a text field, with the caret at the end. Returns undefined if there is no such field. */
export function focusEnd(id: string): HTMLTextAreaElement | undefined {
  const field = document.getElementById(id) as HTMLTextAreaElement | null
  field?.focus({ preventScroll: true })
  field?.setSelectionRange(field.value.length, field.value.length)
  return field ?? undefined
}
