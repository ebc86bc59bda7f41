import { redraw } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { layoutState, pageState } from '../../core/state/state.ts'
import { drawNow } from '../../kit/markup/draw-later.ts'
import { currentDiff, cursorRow, focusComposer, moveCursorTo, scrollIntoPane } from '../model/scroll.ts'
import { diffState } from '../model/state.ts'
import { keyedRows, rowOf } from './blocks.ts'

/** The rows that show where comment and selection are: to look for them in a large diff takes long. */
let targetRow: HTMLElement | undefined
let selectedRows: HTMLElement[] = []

/** Shows cursor, selection and the place of a new comment in a diff that was drawn without them. */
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

/** Shows these lines as selected, and no others; hidden ones may be among them. */
export function markSelected(diff: HTMLElement, from: number, to: number): void {
  for (const row of selectedRows) row.classList.remove('lsel')
  selectedRows = []
  const rowAt = (line: number) => rowOf(diff.firstElementChild!, `l:${line}`) ?? null
  let first = from
  while (first < to && !rowAt(first)) first++
  for (let row = rowAt(first); row && !isBehind(row, to); row = rowBeside(row, 1)) selectedRows.push(row)
  // Lines that are gone stand above those that took their place.
  while (selectedRows.at(-1)?.matches('.d, .exp')) selectedRows.pop()
  for (const row of selectedRows) row.classList.add('lsel')
}

function isBehind(row: HTMLElement, line: number): boolean {
  return row.matches('.ln:not(.d)') && Number(row.dataset.line) > line
}

/** The next (1) or previous (-1) row that the cursor can be on. Rows lie in blocks, with cards and marks between. */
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

/** Puts the cursor on a row. */
export function setDiffCursor(row: HTMLElement, scroll = true): void {
  const diff = row.closest<HTMLElement>('.diff')!
  moveCursorTo(row)
  diffState.diffCursors.set(diff.dataset.diff!, row.dataset.ck!)
  if (scroll) scrollIntoPane(row)
}

/** Moves the cursor by rows, as far as there are any. */
export function moveCursorLine(delta: number): void {
  const first = currentDiff()?.querySelector<HTMLElement>('[data-ck]')
  if (!first) return
  let row = cursorRow()
  for (let left = Math.abs(delta); row && left > 0; left--) row = rowBeside(row, delta > 0 ? 1 : -1) ?? row
  setDiffCursor(row ?? first)
}

/** Moves the cursor to the next (1) or previous (-1) place where changed lines begin. */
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

/** Opens the hidden lines at the cursor or next below it, else the first of the diff. */
export function expandNearestFold(): void {
  const bars = [...(currentDiff()?.getElementsByClassName('exp') ?? [])]
  const row = cursorRow()
  const isBelow = (bar: Element) =>
    row === bar || (row && row.compareDocumentPosition(bar) & Node.DOCUMENT_POSITION_FOLLOWING)
  const bar = bars.find(isBelow) ?? bars[0]
  bar?.querySelector('button')?.click()
}

/** Opens what the cursor is on: hidden lines, or the issue below a line. */
export function activateCursorRow(): void {
  const row = cursorRow()
  if (row?.matches('.exp')) row.querySelector('button')!.click()
  else cardsUnder(row)?.querySelector<HTMLElement>('[data-bar]')?.click()
}

/** What can be done with selected lines stands above them. */
function cardsUnder(row: Element | null): Element | null {
  let el = row?.nextElementSibling
  while (el && !el.matches('.below, [data-ck]')) el = el.nextElementSibling
  return el?.matches('.below') ? el : null
}

/** Begins a comment on the cursor's line, or on the selected node when there is none to comment on. */
export function commentAtCursor(): void {
  const row = cursorRow()
  if (row?.matches('.ln:not(.d)')) {
    const { file, line } = row.dataset
    pageState.target = { file, line: Number(line), code: row.querySelector('.c')!.textContent.trim() }
  } else {
    pageState.target = null
    layoutState.composing = true
  }
  redraw('pane')
  focusComposer()
}
