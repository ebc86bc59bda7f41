/** Gives what puts the focus back where it is now, with what is selected there. */
export function rememberFocus(): () => void {
  const el = document.activeElement as HTMLElement | null
  if (!el || el === document.body) return () => {}
  const isField = el instanceof HTMLTextAreaElement || el instanceof HTMLInputElement
  const [start, end] = isField ? [el.selectionStart, el.selectionEnd] : []
  const selection = getSelection()
  const range =
    !isField && el.isContentEditable && selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined
  return () => {
    if (!el.isConnected) return
    el.focus({ preventScroll: true })
    if (isField && start != null) el.setSelectionRange(start, end!)
    if (range) {
      selection!.removeAllRanges()
      selection!.addRange(range)
    }
  }
}
