/** Moves the focus among these elements, from elsewhere to the first. Gives the one that has it then. */
export function moveFocus(items: readonly HTMLElement[], step: 1 | -1, { wrap = false } = {}): HTMLElement | undefined {
  // One item may lie in another.
  const at = items.findLastIndex((item) => item.contains(document.activeElement))
  const wanted = at < 0 ? 0 : at + step
  const last = items.length - 1
  const next = items.at(wrap ? wanted % items.length : Math.max(0, Math.min(wanted, last)))
  next?.focus({ preventScroll: true })
  next?.scrollIntoView({ block: 'nearest' })
  return next
}

/** Puts the person into a field, behind what is written there. Gives nothing when the page hasn't got it. */
export function focusEnd(id: string): HTMLTextAreaElement | undefined {
  const field = document.getElementById(id) as HTMLTextAreaElement | null
  field?.focus({ preventScroll: true })
  field?.setSelectionRange(field.value.length, field.value.length)
  return field ?? undefined
}
