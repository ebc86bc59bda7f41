import { reviewState } from '../../core/state/review-state.ts'
import { goToDefinition } from '../detail/peek.ts'
import { setDiffCursor } from '../diff/cursor.ts'
import { clearLineSelection, composeOnSelection, selectLines } from '../lines/selection.ts'

export function diffLineClick(row: HTMLElement, { target, ctrlKey, metaKey, shiftKey }: MouseEvent): void {
  const clicked = target as Element
  if (ctrlKey || metaKey) {
    const token = clicked.closest<HTMLElement>('.id, .mod')
    if (token) void goToDefinition(token, row)
    return
  }
  if (row.closest('.peek')) return
  const { file = '' } = row.dataset
  const line = Number(row.dataset.line)
  const selection = reviewState.lineSel?.file === file ? reviewState.lineSel : null
  const isNew = row.matches('.ln:not(.d)')
  if (clicked.closest('.np') && !shiftKey) {
    setDiffCursor(row, false)
    if (selection && line >= selection.from && line <= selection.to) composeOnSelection()
    else {
      reviewState.lineSel = null
      composeOnSelection({ file, from: line, to: line })
    }
  } else if (clicked.closest('.no') && isNew) {
    setDiffCursor(row, false)
    if (shiftKey) selectLines(file, selection?.anchor ?? line, line)
    else if (selection?.from === line && selection.to === line) clearLineSelection()
    else selectLines(file, line, line)
  } else {
    if (reviewState.lineSel) clearLineSelection()
    if (row.dataset.ck) setDiffCursor(row, false)
  }
}
