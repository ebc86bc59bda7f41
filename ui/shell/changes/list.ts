import { olderChanges, visibleChanges } from '../../core/change/changes.ts'
import { redraw } from '../../core/state/redraw.ts'
import { exportedPage, listFlags, marks, pageState } from '../../core/state/state.ts'
import { readJson, writeJson } from '../../core/state/storage.ts'
import { on } from '../../kit/events.ts'
import { drawRows } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { keysText } from '../../kit/pieces/keys.ts'
import { gridRowHtml, loadMoreHtml } from '../../kit/pieces/sections.ts'
import { toggle } from '../../kit/toggle.ts'
import { needsYou } from '../open/waiting.ts'
import { type Group, type GroupedList, groupChanges, groupOf, type ListRow } from './groups.ts'
import { noteListOrder } from './list-order.ts'
import { failedRow, foldRow, pendingRow, workRow } from './rows.ts'

const LIST_TOP_ROWS = 5
const THAW_MS = 600
const MINUTE = 60_000
const FOLDS = 'quillmap-groups'

/** The folds that the user has opened: "more" and "empty". */
const openGroups = new Set<string>()

/** While the pointer or the keyboard focus is in the list, changes stay in their group, so that no row moves. */
let listFrozen = false
let thawing: ReturnType<typeof setTimeout> | undefined
let groupMemory = new Map<string, Group>()

export function startList(): void {
  for (const fold of readJson<string[]>(FOLDS, [])) openGroups.add(fold)
  on('click', '#sessions [data-fold]', ({ dataset }) => toggleFold(dataset.fold!))
  on('enter', '#sessions', freeze)
  on('focus', '#sessions', (list, { target }) => {
    freeze()
    if (target === list && list.matches(':focus-visible')) showListCursor()
  })
  for (const type of ['leave', 'blur']) on(type, '#sessions', thawSoon)
  // The rows contain relative times.
  const drawInSight = () => document.hidden || redraw('list')
  setInterval(drawInSight, MINUTE)
  document.addEventListener('visibilitychange', drawInSight)
}

export function showListCursor(): void {
  listFlags.listCursor ??= pageState.openId
  redraw('list')
}

function toggleFold(fold: string): void {
  toggle(openGroups, fold)
  writeJson(FOLDS, [...openGroups])
  redraw('list')
}

function freeze(): void {
  clearTimeout(thawing)
  listFrozen = true
}

function thawSoon(): void {
  clearTimeout(thawing)
  thawing = setTimeout(() => {
    // Only the keyboard's focus counts, since a click leaves the focus in the list while the user reads.
    if (byId('sessions').matches(':hover, :focus-visible, :has(:focus-visible)')) return
    listFrozen = false
    redraw('list')
  }, THAW_MS)
}

export function drawList(): void {
  const changes = visibleChanges()
  const needing = new Set(changes.filter(needsYou))
  const list = groupChanges(changes, (change) => {
    return (listFrozen && groupMemory.get(change.id)) || groupOf(change, needing.has(change))
  })
  groupMemory = listFrozen ? new Map([...groupMemory, ...list.groups]) : list.groups
  noteListOrder([...list.main, ...list.empty].map(({ change }) => change.id))
  const el = byId('sessions')
  drawRows(el, listRows(list))
  el.ariaActiveDescendantElement = el.querySelector('.cursor')
}

type Row = { key: string; row: Html }

function listRows({ main, empty }: GroupedList): Row[] {
  const { failedReviews, pendingReviews } = listFlags
  const older = olderChanges().length
  const rows = [
    ...main.slice(0, LIST_TOP_ROWS).map(changeRow),
    ...[...failedReviews].map(([label, error]) => ({ key: `failed ${label}`, row: failedRow(label, error) })),
    ...[...pendingReviews.values()].map(({ label, stage }) => ({
      key: `pending ${label}`,
      row: pendingRow(label, stage),
    })),
    ...foldedRows('more', 'Other changes', main.slice(LIST_TOP_ROWS)),
    ...foldedRows('empty', 'Empty worktrees', empty),
  ]
  if (older > 0 && !exportedPage) rows.push({ key: 'older', row: gridRowHtml(loadMoreHtml(older)) })
  if (marks.trouble)
    rows.push({ key: 'trouble', row: gridRowHtml(html`<p class="hint" role="status">${marks.trouble}</p>`) })
  if (listFlags.looking) rows.push({ key: 'looking', row: LOOKING })
  return rows.length ? rows : [{ key: 'hint', row: HINT }]
}

const LOOKING = gridRowHtml(html`<p class="hint">Looking for agent work…</p>`)
const HINT = gridRowHtml(
  html`<p class="hint">No agent work yet. Start an agent in a worktree, or review a branch (${keysText('⇧⌘N')}).</p>`,
)

const changeRow = (row: ListRow): Row => ({ key: `change ${row.change.id}`, row: workRow(row) })

function foldedRows(fold: string, title: string, rows: ListRow[]): Row[] {
  if (rows.length === 0) return []
  const isOpen = openGroups.has(fold) || rows.some(({ change }) => change.id === pageState.openId)
  const head = { key: `fold ${fold}`, row: foldRow(fold, title, rows.length, isOpen) }
  return isOpen ? [head, ...rows.map(changeRow)] : [head]
}

let scrolledTo: string | null = null

/** Scrolls to the open change's row when it is drawn for the first time. */
export function showOpenRow(): void {
  const { openId } = pageState
  if (openId === scrolledTo) return
  const row = document.querySelector(`#sessions [data-s="${CSS.escape(openId ?? '')}"]`)
  row?.scrollIntoView({ block: 'nearest' })
  scrolledTo = row && openId
}
