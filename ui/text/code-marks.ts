/** A text area's text, and what of it is selected. */
interface Selected {
  value: string
  selectionStart: number
  selectionEnd: number
}

/** The selection marked as code: a block of its own when it spans lines. */
export function codeMarked({ value, selectionStart, selectionEnd }: Selected): string {
  const text = value.slice(selectionStart, selectionEnd)
  if (!text.includes('\n')) return `\`${text}\``
  const before = selectionStart === 0 || value[selectionStart - 1] === '\n' ? '' : '\n'
  const after = selectionEnd === value.length || value[selectionEnd] === '\n' ? '' : '\n'
  return `${before}\`\`\`\n${text.replace(/\n$/, '')}\n\`\`\`${after}`
}

/** Marks the selection as code; without one, what is typed next. */
export function wrapAsCode(box: HTMLTextAreaElement): void {
  const { selectionStart, selectionEnd } = box
  const marked = codeMarked(box)
  box.focus()
  // Old, but the only way that leaves the person an undo.
  if (!document.execCommand('insertText', false, marked)) {
    box.setRangeText(marked, selectionStart, selectionEnd, 'end')
    box.dispatchEvent(new Event('input', { bubbles: true }))
  }
  if (selectionStart === selectionEnd) box.setSelectionRange(selectionStart + 1, selectionStart + 1)
}
