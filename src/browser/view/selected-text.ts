interface Field {
  value?: string
  type?: string
  selectionStart?: number | null
  selectionEnd?: number | null
}

/** The used parts of the page's document. */
declare const document: { activeElement: Field | null; getSelection(): unknown }

/** Sent to the page as text, so it can only use what the page provides. */
export function selectedText(): string {
  const { value, type, selectionStart, selectionEnd } = document.activeElement ?? {}
  // Passwords can't be copied, as in every browser.
  if (type === 'password') return ''
  if (value !== undefined && typeof selectionStart === 'number')
    return value.slice(selectionStart, selectionEnd ?? undefined)
  return String(document.getSelection() ?? '')
}
