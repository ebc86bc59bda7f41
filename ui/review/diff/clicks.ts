import { slots } from '../model/slots.ts'
import { whyState } from '../model/state.ts'
import { setDiffCursor } from './cursor.ts'

/** A click on a line of a diff: on a name, its number, the button to comment on it, or anywhere else. */
export function diffLineClick(row: HTMLElement, { target, ctrlKey, metaKey, shiftKey }: MouseEvent): void {
  const clicked = target as Element
  if (ctrlKey || metaKey) {
    const token = clicked.closest<HTMLElement>('.id, .mod')
    if (token) slots.goToDefinition(token, row)
    return
  }
  if (row.closest('.peek')) return
  const { file = '' } = row.dataset
  const line = Number(row.dataset.line)
  const selection = whyState.lineSel?.file === file ? whyState.lineSel : null
  const isNew = row.matches('.ln:not(.d)')
  if (clicked.closest('.np') && !shiftKey) {
    if (selection && line >= selection.from && line <= selection.to) slots.composeOnSelection()
    else {
      whyState.lineSel = null
      slots.composeOnSelection({ file, from: line, to: line })
    }
  } else if (clicked.closest('.no') && isNew) {
    setDiffCursor(row, false)
    if (shiftKey) slots.selectLines(file, selection?.anchor ?? line, line)
    else if (selection?.from === line && selection.to === line) slots.clearLineSelection()
    else slots.selectLines(file, line, line)
  } else {
    if (whyState.lineSel) slots.clearLineSelection()
    if (row.dataset.ck) setDiffCursor(row, false)
  }
}
