import { ports } from '../../core/ports.ts'
import { reviewState } from '../../core/review-state.ts'
import { setDiffCursor } from './cursor.ts'

/** A click on a line of a diff: on a name, its number, the button to comment on it, or anywhere else. */
export function diffLineClick(row: HTMLElement, { target, ctrlKey, metaKey, shiftKey }: MouseEvent): void {
  const clicked = target as Element
  if (ctrlKey || metaKey) {
    const token = clicked.closest<HTMLElement>('.id, .mod')
    if (token) ports.review.goToDefinition(token, row)
    return
  }
  if (row.closest('.peek')) return
  const { file = '' } = row.dataset
  const line = Number(row.dataset.line)
  const selection = reviewState.lineSel?.file === file ? reviewState.lineSel : null
  const isNew = row.matches('.ln:not(.d)')
  if (clicked.closest('.np') && !shiftKey) {
    setDiffCursor(row, false)
    if (selection && line >= selection.from && line <= selection.to) ports.review.composeOnSelection()
    else {
      reviewState.lineSel = null
      ports.review.composeOnSelection({ file, from: line, to: line })
    }
  } else if (clicked.closest('.no') && isNew) {
    setDiffCursor(row, false)
    if (shiftKey) ports.review.selectLines(file, selection?.anchor ?? line, line)
    else if (selection?.from === line && selection.to === line) ports.review.clearLineSelection()
    else ports.review.selectLines(file, line, line)
  } else {
    if (reviewState.lineSel) ports.review.clearLineSelection()
    if (row.dataset.ck) setDiffCursor(row, false)
  }
}
