import type { Moves } from '../../core/change/lines-now.ts'
import { redraw } from '../../core/state/redraw.ts'
import { type LineSelection, reviewState } from '../../core/state/review-state.ts'
import { layoutState, pageState } from '../../core/state/state.ts'
import { toast } from '../../kit/toast.ts'
import { moveCursorLine } from '../diff/cursor.ts'
import { setSinceMode, sinceHunks } from '../diff/since.ts'
import { cursorRow, focusComposer } from '../model/scroll.ts'
import { codeAt } from '../model/worktree-files.ts'

/** Lines of a file in its current version. */
export type LineRange = Pick<LineSelection, 'file' | 'from' | 'to'>

const MAX_SELECTED_LINES = 200

/** Returns the range between two lines, limited to the maximum length from `anchor`. */
export function linesBetween(anchor: number, other: number): { from: number; to: number; isCut: boolean } {
  const most = MAX_SELECTED_LINES - 1
  return {
    from: Math.max(Math.min(anchor, other), anchor - most),
    to: Math.min(Math.max(anchor, other), anchor + most),
    isCut: Math.abs(other - anchor) > most,
  }
}

/** Returns the longest selectable range around a line, between `first` and `last`. */
export function linesAround(line: number, first: number, last: number): { from: number; to: number } {
  const from = Math.max(first, Math.min(line - MAX_SELECTED_LINES / 2, last - MAX_SELECTED_LINES + 1))
  return { from, to: Math.min(last, from + MAX_SELECTED_LINES - 1) }
}

/** Selects the lines between `anchor`, where the selection started, and another line. */
export function selectLines(file: string, anchor: number, other: number): void {
  const { from, to, isCut } = linesBetween(anchor, other)
  if (isCut) toast(`Up to ${MAX_SELECTED_LINES} lines`)
  // The diff since the last view doesn't support selections.
  if (sinceHunks(file)) setSinceMode(file, 'whole')
  reviewState.lineSel = { file, anchor, from, to }
  pageState.target = null
  layoutState.composing = false
  redraw('pane')
}

export function clearLineSelection(): void {
  reviewState.lineSel = null
  redraw('pane')
}

/** Keeps the selection at the same code after an edit. */
export function followSelection({ path, range }: Moves): void {
  const { lineSel } = reviewState
  if (!lineSel) return
  const { file, anchor } = lineSel
  const [from, to] = range(file, lineSel.from, lineSel.to)
  reviewState.lineSel = { file: path(file), anchor: anchor === lineSel.from ? from : to, from, to }
}

/** Undefined for removed lines and other rows without a line of the current file. */
export function rowLine(row: Element | null | undefined): number | undefined {
  return row instanceof HTMLElement && row.matches('.ln[data-ck]:not(.d)') ? Number(row.dataset.line) : undefined
}

export function selectCursorLine(): void {
  const row = cursorRow()
  const line = rowLine(row)
  if (line) selectLines(row!.dataset.file!, line, line)
}

/** Moves the cursor and the end of the selection with it. */
export function extendSelection(delta: number): void {
  const before = rowLine(cursorRow())
  moveCursorLine(delta)
  const row = cursorRow()
  const line = rowLine(row)
  const file = row?.dataset.file
  const { lineSel } = reviewState
  const anchor = lineSel?.file === file ? lineSel?.anchor : before
  if (file && anchor && line) selectLines(file, anchor, line)
}

/** Starts a comment on a range, by default on the selected lines. */
export function composeOnSelection(range: LineRange | null = reviewState.lineSel): void {
  if (!range) return
  const { file, from, to } = range
  pageState.target = { file, line: from, ...(to > from && { endLine: to }), code: codeAt(file, from) }
  redraw('pane')
  focusComposer()
}
