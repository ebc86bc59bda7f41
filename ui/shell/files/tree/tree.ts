import type { Analysis } from '../../../../common/records/analysis.ts'
import { filesByPath } from '../../../core/change/change-index.ts'
import { pendingFiles } from '../../../core/change/change-words.ts'
import { changeOpen } from '../../../core/change/changes.ts'
import { fitChangeNames } from '../../../core/change/name-room.ts'
import { reviewState } from '../../../core/state/review-state.ts'
import { pageState, treeFlags } from '../../../core/state/state.ts'
import { viewedState } from '../../../core/viewed.ts'
import { drawRows } from '../../../kit/markup/draw.ts'
import { byId, nameCursor } from '../../../kit/markup/elements.ts'
import { html } from '../../../kit/markup/html.ts'
import { GENERATED } from '../../../kit/pieces/vocabulary.ts'
import { reviewFileOrder } from '../../../review/attention/attention.ts'
import { collectIssues } from '../../../review/issues/collect.ts'
import { focusedFiles, selectedFile, selectedNode } from '../../../review/model/selection.ts'
import { type FileFacts, fileFacts } from './file-facts.ts'
import { setCounter } from './headings.ts'
import { fileRowHtml, folderRowHtml, type RowContext } from './row-view.ts'
import { buildFileTree, type FileTreeFolder, foldersAbove, foldersUnder } from './tree-model.ts'
import { flowOrder, showPassThrough } from './tree-prefs.ts'
import { GENERATED_GROUP, type TreeRow, treeRows } from './tree-rows.ts'

/** With this many files or fewer, every folder starts open. */
const FEW_FILES = 40
/** In pixels, as the style sheet has it. */
const ROW_HEIGHT = 26

/** What was drawn last. */
let rows: readonly TreeRow[] = []
let top: FileTreeFolder = buildFileTree([]).top
/** The selected file that the tree was last scrolled to, behind its change's id. */
let treeScrolledTo = ''

/** The rows of the tree, from top to bottom. */
export const drawnRows = () => rows

/** Draws the open change's files, and how many of them were viewed. */
export function renderFileTree(): void {
  const el = byId('ftree')
  const analysis = changeOpen() ? pageState.analysis : null
  if (!analysis) {
    rows = []
    setCounter(null)
    drawRows(el, [])
    return
  }
  const { changed, pass } = treeFiles(analysis)
  const generated = changed.filter((path) => GENERATED.test(path))
  const tree = buildFileTree([...changed.filter((path) => !GENERATED.test(path)), ...pass])
  top = tree.top
  setCounter({ files: changed.length, viewed: viewedCount(analysis), common: tree.common })
  const facts = fileFacts(collectIssues(), pageState.comments)
  const selected = selectedFile()
  const open = openFolders(changed.length, facts, selected)
  const places = flowOrder.on ? new Map(reviewFileOrder().map((path, at) => [path, at])) : null
  rows = treeRows({ top, generated, open, places })
  const lit = litFiles()
  el.classList.toggle('dimmed', lit !== null)
  const context: RowContext = {
    changed: filesByPath(analysis),
    facts,
    edited: pendingFiles(),
    selected,
    lit: new Set(lit),
    litFolders: foldersAbove(lit ?? []),
  }
  const drawn = drawRows(el, rows.length ? rows.map((row) => ({ key: row.key, row: rowHtml(row, context) })) : NO_FILES)
  markCursor()
  if (drawn) {
    requestAnimationFrame(() => {
      fitTreeNames()
      // New rows are laid out with this frame.
      setTimeout(fitTreeNames)
    })
  }
  if (selected) scrollOnce(el, selected)
}

const NO_FILES = [{ key: '', row: html`<p class="hint">No files changed.</p>` }]

const rowHtml = (row: TreeRow, context: RowContext) =>
  'folder' in row ? folderRowHtml(row, context) : fileRowHtml(row, context)

/** The changed files, in the analysis's order, and the unchanged ones that the tree shows beside them. */
function treeFiles({ files, nodes }: Analysis): { changed: string[]; pass: string[] } {
  const pass = showPassThrough.on
    ? nodes.flatMap((node) => (node.type === 'file' && node.status === 'context' ? node.file : []))
    : []
  return { changed: files.map((file) => file.path), pass }
}

function viewedCount({ files }: Analysis): number {
  return files.filter((file) => viewedState(file.path) === 'viewed').length
}

/** The files that belong to what is selected, when that is no file itself. */
function litFiles(): string[] | null {
  const { fileGroup } = reviewState
  if (!pageState.selectedId) return fileGroup?.files ?? null
  const node = selectedNode()
  return node && node.type !== 'file' ? focusedFiles() : null
}

/**
 * The folders that are open. Those of the selected file always are, and those that an agent adds while somebody reads start as
 * all others did.
 */
function openFolders(files: number, { pressing }: FileFacts, selected: string | undefined): Set<string> {
  treeFlags.treeOpenDirs ??= new Set()
  const { treeOpenDirs: open, treeKnownDirs: known } = treeFlags
  const toSee = foldersAbove(pressing)
  for (const [folder, depth] of foldersUnder(top)) {
    if (!known.has(folder) && (files <= FEW_FILES || depth < 2 || toSee.has(folder))) open.add(folder)
    known.add(folder)
  }
  for (const folder of foldersAbove(selected ? [selected] : [])) open.add(folder)
  return open
}

/** Opens or closes a folder, with `all` also those under it. */
export function toggleTreeFolder(folder: string, all = false): void {
  const open = treeFlags.treeOpenDirs
  if (!open) return
  const opens = !open.has(folder)
  const under = all ? allFolders().filter((path) => path.startsWith(`${folder}/`)) : []
  for (const path of [folder, ...under]) {
    if (opens) open.add(path)
    else open.delete(path)
  }
  renderFileTree()
}

/** Opens every folder of the tree, or closes them all. */
export function setAllFolders(open: boolean): void {
  treeFlags.treeOpenDirs = new Set(open ? [...allFolders(), GENERATED_GROUP] : [])
}

const allFolders = () => [...foldersUnder(top)].map(([folder]) => folder)

/** Puts the keyboard's cursor on a row; the tree isn't drawn for it, however long it is. */
export function setTreeCursor(key: string | null): void {
  treeFlags.treeCursor = key
  markCursor()?.scrollIntoView({ block: 'nearest' })
}

const CURSOR = 'treeCursor'

function markCursor(): Element | undefined {
  const before = document.getElementById(CURSOR)
  const now = byId('ftree').children[rows.findIndex((row) => row.key === treeFlags.treeCursor)]
  if (before === now) return now
  before?.classList.remove('cursor')
  before?.removeAttribute('id')
  now?.classList.add('cursor')
  now?.setAttribute('id', CURSOR)
  nameCursor(byId('ftree'), CURSOR)
  return now
}

/**
 * Cuts names so that they fit: those of one row, or all that can be seen. The others follow when they are scrolled to:
 * to measure rows that the browser hasn't laid out yet takes long.
 */
export function fitTreeNames(row?: Element): void {
  if (!changeOpen()) return
  const isLaidOut = (each: Element) => each.firstElementChild?.checkVisibility({ contentVisibilityAuto: true })
  fitChangeNames((row ? [row] : rowsInView(byId('ftree'))).filter(isLaidOut))
}

function rowsInView({ children, scrollTop, clientHeight }: Element): Element[] {
  const first = Math.floor(scrollTop / ROW_HEIGHT)
  const count = Math.ceil(clientHeight / ROW_HEIGHT) + 1
  return Array.from({ length: count }, (_, at) => children[first + at]).filter((row) => row !== undefined)
}

/** Brings the selected file into view when it was selected just now: later the person may have scrolled on. */
function scrollOnce(el: HTMLElement, selected: string): void {
  const at = `${pageState.openId}|${selected}`
  const row = el.children[rows.findIndex((each) => each.key === selected)]
  if (!row || at === treeScrolledTo) return
  treeScrolledTo = at
  const view = el.getBoundingClientRect()
  const { top, bottom } = row.getBoundingClientRect()
  if (top < view.top || bottom > view.bottom) el.scrollTop += top - view.top - view.height / 2
}
