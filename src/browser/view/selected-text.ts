interface Field {
  value?: string
  type?: string
  selectionStart?: number | null
  selectionEnd?: number | null
}

/** What is used here of a page's own document. */
declare const document: { activeElement: Field | null; getSelection(): unknown }

/** Runs in the page, sent as text: it can use nothing from outside itself. */
export function selectedText(): string {
  const { value, type, selectionStart, selectionEnd } = document.activeElement ?? {}
  // As in every browser, a password can't be copied.
  if (type === 'password') return ''
  if (value !== undefined && typeof selectionStart === 'number')
    return value.slice(selectionStart, selectionEnd ?? undefined)
  return String(document.getSelection() ?? '')
}
