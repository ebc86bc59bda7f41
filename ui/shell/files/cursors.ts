import { filesByPath } from '../../core/change/change-index.ts'
import { redraw } from '../../core/state/redraw.ts'
import { listFlags, pageState, treeFlags } from '../../core/state/state.ts'
import { byId } from '../../kit/markup/elements.ts'
import { currentFile, openFileAt, selectedFile } from '../../review/model/selection.ts'
import { takeFocus } from '../../review/pane/focus.ts'
import { showListCursor } from '../changes/list.ts'
import { leaveSidebar, reveal } from '../layout/start.ts'
import { archiveChanges } from '../open/bookkeeping.ts'
import { openChange } from '../open/open-change.ts'
import { setSide } from './split.ts'
import { filesShown } from './tree/side-prefs.ts'
import { drawnRows, setTreeCursor, toggleTreeFolder } from './tree/tree.ts'
import { treeMove } from './tree/tree-rows.ts'

/** A `KeyboardEvent.key` that moves a cursor, such as "j", "Enter" or "ArrowDown". */
type Key = string

export const listFocused = () => document.activeElement?.id === 'sessions'
export const treeFocused = () => document.activeElement?.id === 'ftree'

/** Moves the cursor in the list of changes, or opens the change at the cursor. */
export function moveListCursor(key: Key): void {
  const { listCursor } = listFlags
  if (key === 'Enter') {
    if (listCursor === null) return
    leaveSidebar()
    takeFocus()
    openChange(listCursor)
    return
  }
  const ids = listedIds()
  if (ids.length === 0) return
  const at = ids.indexOf(listCursor ?? pageState.openId ?? '')
  const wanted = key === 'j' || key === 'ArrowDown' ? at + 1 : at - 1
  const id = ids[Math.max(0, Math.min(wanted, ids.length - 1))]!
  listFlags.listCursor = id
  redraw('list')
  document.querySelector(`#sessions [data-s="${CSS.escape(id)}"]`)?.scrollIntoView({ block: 'nearest' })
}

const listedIds = () => [...document.querySelectorAll<HTMLElement>('#sessions [data-s]')].map((row) => row.dataset.s!)

/** Archives the change at the cursor, and moves the cursor to the next row. */
export function archiveAtCursor(): void {
  const { listCursor } = listFlags
  const ids = listedIds()
  const at = ids.indexOf(listCursor ?? '')
  if (at < 0) return
  listFlags.listCursor = ids[at + 1] ?? ids[at - 1] ?? null
  archiveChanges([listCursor!])
}

/** Moves the cursor in the file tree, folds the folder at the cursor or opens the file. */
export function moveTreeCursor(key: Key): void {
  const rows = drawnRows()
  const placeOf = (wanted: string | null | undefined) => rows.findIndex((row) => row.key === wanted)
  const at = [treeFlags.treeCursor, selectedFile()].map(placeOf).find((place) => place >= 0) ?? 0
  const row = rows[at]
  if (!row) return
  const move = treeMove(rows, at, key)
  if (typeof move === 'object') setTreeCursor(rows[move.to]!.key)
  else if ('folder' in row) toggleTreeFolder(row.folder)
  else {
    leaveSidebar()
    takeFocus()
    openFileAt(row.file, undefined, { compose: false })
  }
}

export function focusList(): void {
  reveal('sidebar')
  setSide({ chgClosed: false })
  byId('sessions').focus({ preventScroll: true })
  showListCursor()
}

export function focusTree(): void {
  if (!filesShown()) return
  reveal('sidebar')
  setSide({ filesClosed: false })
  byId('ftree').focus({ preventScroll: true })
  showTreeCursor()
}

export function showTreeCursor(): void {
  setTreeCursor(treeFlags.treeCursor ?? selectedFile() ?? drawnRows()[0]?.key ?? null)
}

/**
 * Returns the file that the shortcut marks as viewed: the one at the cursor if the tree has the focus, otherwise the
 * open one.
 */
export function viewedTarget(): string | null {
  const { analysis } = pageState
  const { treeCursor } = treeFlags
  const path = treeFocused() && treeCursor !== null ? treeCursor : currentFile()
  return analysis && path && filesByPath(analysis).has(path) ? path : null
}
