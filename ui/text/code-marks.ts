/** The text and selection of a text area. */
interface Selected {
  value: string
  selectionStart: number
  selectionEnd: number
}

/** Returns the selected text as Markdown code: as a block if it spans several lines. */
export function codeMarked({ value, selectionStart, selectionEnd }: Selected): string {
  const text = value.slice(selectionStart, selectionEnd)
  if (!text.includes('\n')) return `\`${text}\``
  const before = selectionStart === 0 || value[selectionStart - 1] === '\n' ? '' : '\n'
  const after = selectionEnd === value.length || value[selectionEnd] === '\n' ? '' : '\n'
  return `${before}\`\`\`\n${text.replace(/\n$/, '')}\n\`\`\`${after}`
}

/** Marks the selection as code. Without a selection, inserts backticks and puts the caret between them. */
export function wrapAsCode(box: HTMLTextAreaElement): void {
  const { selectionStart, selectionEnd } = box
  const marked = codeMarked(box)
  box.focus()
  // Deprecated, but the only way to keep the user's undo history.
  if (!document.execCommand('insertText', false, marked)) {
    box.setRangeText(marked, selectionStart, selectionEnd, 'end')
    box.dispatchEvent(new Event('input', { bubbles: true }))
  }
  if (selectionStart === selectionEnd) box.setSelectionRange(selectionStart + 1, selectionStart + 1)
}
