import { redraw } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { layoutState, pageState } from '../../core/state/state.ts'
import { drawNow } from '../../kit/markup/draw-later.ts'
import { currentDiff, cursorRow, focusComposer, moveCursorTo, scrollIntoPane } from '../model/scroll.ts'
import { diffState } from '../model/state.ts'
import { codeAt } from '../model/worktree-files.ts'
import { keyedRows, rowOf } from './blocks.ts'

/** The marked rows, because searching for them in a large diff is slow. */
let targetRow: HTMLElement | undefined
let selectedRows: HTMLElement[] = []

/** Marks the cursor, the target of a new comment and the selection. Call this after drawing a diff. */
export function markRows(diff: HTMLElement, start: string | undefined): void {
  const path = diff.dataset.diff!
  const body = diff.firstElementChild!
  const cursor = diffState.diffCursors.get(path) ?? start
  moveCursorTo((cursor && rowOf(body, cursor)) || null)
  const { target } = pageState
  targetRow?.classList.remove('target')
  targetRow = (target?.file === path && target.line && rowOf(body, `l:${target.line}`)) || undefined
  targetRow?.classList.add('target')
  const { lineSel } = reviewState
  if (lineSel && diff.classList.contains('selecting')) markSelected(diff, lineSel.from, lineSel.to)
  else markSelected(diff, 0, 0)
}

/** Marks exactly these lines as selected. Some of them may be hidden. */
export function markSelected(diff: HTMLElement, from: number, to: number): void {
  for (const row of selectedRows) row.classList.remove('lsel')
  selectedRows = []
  const rowAt = (line: number) => rowOf(diff.firstElementChild!, `l:${line}`) ?? null
  let first = from
  while (first < to && !rowAt(first)) first++
  for (let row = rowAt(first); row && !isBehind(row, to); row = rowBeside(row, 1)) selectedRows.push(row)
  // Removed lines are above their replacement, so those at the end aren't part of the selection.
  while (selectedRows.at(-1)?.matches('.d, .exp')) selectedRows.pop()
  for (const row of selectedRows) row.classList.add('lsel')
}

function isBehind(row: HTMLElement, line: number): boolean {
  return row.matches('.ln:not(.d)') && Number(row.dataset.line) > line
}

/**
 * Returns the next (1) or previous (-1) row that the cursor can be on. Rows are in blocks, with cards and marks between
 * them.
 */
function rowBeside(row: HTMLElement, step: 1 | -1): HTMLElement | null {
  let el: Element | null = row
  do el = elementBeside(el, step)
  while (el && !el.hasAttribute('data-ck'))
  return el as HTMLElement | null
}

function elementBeside(el: Element, step: 1 | -1): Element | null {
  const beside = (of: Element) => (step > 0 ? of.nextElementSibling : of.previousElementSibling)
  const block = el.parentElement!
  const next = beside(el) ?? (isBlock(block) ? beside(block) : null)
  if (!next || !isBlock(next)) return next
  drawNow(next)
  return step > 0 ? next.firstElementChild : next.lastElementChild
}

function isBlock(el: Element): boolean {
  return el.classList.contains('rows')
}

export function setDiffCursor(row: HTMLElement, scroll = true): void {
  const diff = row.closest<HTMLElement>('.diff')!
  moveCursorTo(row)
  diffState.diffCursors.set(diff.dataset.diff!, row.dataset.ck!)
  if (scroll) scrollIntoPane(row)
}

export function moveCursorLine(delta: number): void {
  const first = currentDiff()?.querySelector<HTMLElement>('[data-ck]')
  if (!first) return
  let row = cursorRow()
  for (let left = Math.abs(delta); row && left > 0; left--) row = rowBeside(row, delta > 0 ? 1 : -1) ?? row
  setDiffCursor(row ?? first)
}

/** Moves the cursor to the start of the next (1) or previous (-1) block of changed lines. */
export function moveToChangeBlock(direction: 1 | -1): void {
  const body = currentDiff()?.firstElementChild
  if (!body) return
  const rows = keyedRows(body)
  const key = cursorRow()?.dataset.ck
  const from = rows.findIndex((row) => row.key === key)
  const starts = rows.flatMap(({ isChange }, at) => (isChange && !rows[at - 1]?.isChange ? at : []))
  const to = direction > 0 ? starts.find((at) => at > from) : starts.findLast((at) => at < from)
  if (to !== undefined) setDiffCursor(rowOf(body, rows[to]!.key)!)
}

/** Shows the hidden lines at or after the cursor, or else the first ones of the diff. */
export function expandNearestFold(): void {
  const bars = [...(currentDiff()?.getElementsByClassName('exp') ?? [])]
  const row = cursorRow()
  const isBelow = (bar: Element) =>
    row === bar || (row && row.compareDocumentPosition(bar) & Node.DOCUMENT_POSITION_FOLLOWING)
  const bar = bars.find(isBelow) ?? bars[0]
  bar?.querySelector('button')?.click()
}

/** Shows the hidden lines at the cursor, or opens the issue below its line. */
export function activateCursorRow(): void {
  const row = cursorRow()
  if (row?.matches('.exp')) row.querySelector('button')!.click()
  else cardsUnder(row)?.querySelector<HTMLElement>('[data-bar]')?.click()
}

/** Returns the cards below a row. The actions for a selection may be between them. */
function cardsUnder(row: Element | null): Element | null {
  let el = row?.nextElementSibling
  while (el && !el.matches('.below, [data-ck]')) el = el.nextElementSibling
  return el?.matches('.below') ? el : null
}

/** Starts a comment on the cursor's line, or on the selected node if the cursor isn't on a line that can have one. */
export function commentAtCursor(): void {
  const row = cursorRow()
  if (row?.matches('.ln:not(.d)')) {
    const file = row.dataset.file!
    const line = Number(row.dataset.line)
    pageState.target = { file, line, code: codeAt(file, line) }
  } else {
    pageState.target = null
    layoutState.composing = true
  }
  redraw('pane')
  focusComposer()
}
