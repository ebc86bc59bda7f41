import type { Analysis } from '../../../../common/records/analysis.ts'
import { filesByPath } from '../../../core/change/change-index.ts'
import { pendingFiles } from '../../../core/change/change-words.ts'
import { changeOpen } from '../../../core/change/changes.ts'
import { fitChangeNames } from '../../../core/change/fit-change-names.ts'
import { reviewState } from '../../../core/state/review-state.ts'
import { pageState, treeFlags } from '../../../core/state/state.ts'
import { viewedState } from '../../../core/viewed.ts'
import { drawRows } from '../../../kit/markup/draw.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { html } from '../../../kit/markup/html.ts'
import { gridRowHtml } from '../../../kit/pieces/sections.ts'
import { isGenerated } from '../../../kit/pieces/vocabulary.ts'
import { reviewFileOrder } from '../../../review/attention/attention.ts'
import { collectIssues } from '../../../review/issues/collect.ts'
import { focusedFiles, selectedFile, selectedNode } from '../../../review/model/selection.ts'
import { type FileFacts, fileFacts } from './file-facts.ts'
import { setCounter } from './headings.ts'
import { fileRowHtml, folderRowHtml, type RowContext } from './row-view.ts'
import { buildFileTree, type FileTreeFolder, foldersAbove, foldersUnder } from './tree-model.ts'
import { flowOrder, showPassThrough } from './tree-prefs.ts'
import { GENERATED_GROUP, type TreeRow, treeRows } from './tree-rows.ts'
import { VisibleRows } from './visible-rows.ts'

/** With this many files or fewer, every folder is open at first. */
const FEW_FILES = 40
/** The tree as last drawn. */
let rows: readonly TreeRow[] = []
let top: FileTreeFolder = buildFileTree([]).top
/** The change id and path of the file that the tree last scrolled to. */
let treeScrolledTo = ''
const visibleRows = new VisibleRows()

export const drawnRows = () => rows

export function renderFileTree(): void {
  const el = byId('ftree')
  const analysis = changeOpen() ? pageState.analysis : null
  if (!analysis) {
    rows = []
    setCounter(null)
    drawRows(el, [])
    return
  }
  const { files } = analysis
  const generated = files.filter(isGenerated).map(({ path }) => path)
  const others = files.filter((file) => !isGenerated(file)).map(({ path }) => path)
  const tree = buildFileTree([...others, ...passed(analysis)])
  top = tree.top
  setCounter({ files: files.length, viewed: viewedCount(analysis), common: tree.common }, analysis.unlisted)
  const facts = fileFacts(collectIssues(), pageState.comments)
  const selected = selectedFile()
  const open = openFolders(files.length, facts, selected)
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
  const drawn = rows.length > 0 ? visibleRows.draw(rows, (row) => rowHtml(row, context)) : drawRows(el, NO_FILES)
  markCursor()
  if (drawn) requestAnimationFrame(() => fitTreeNames())
  if (selected) scrollOnce(selected)
}

/** Draws the rows to which the user has scrolled. */
export function updateTree(): void {
  if (rows.length === 0) return
  visibleRows.update()
  markCursor()
  fitTreeNames()
}

const NO_FILES = [{ key: '', row: gridRowHtml(html`<p class="hint">No files changed.</p>`) }]

const rowHtml = (row: TreeRow, context: RowContext) =>
  'folder' in row ? folderRowHtml(row, context) : fileRowHtml(row, context)

/** Returns the unchanged files that the tree shows. */
function passed({ nodes }: Analysis): string[] {
  if (!showPassThrough.on) return []
  return nodes.flatMap((node) => (node.type === 'file' && node.status === 'context' ? node.file : []))
}

function viewedCount({ files }: Analysis): number {
  return files.filter((file) => viewedState(file.path) === 'viewed').length
}

/** Returns the files related to the selection, or null if nothing or a file is selected. */
function litFiles(): string[] | null {
  const { fileGroup } = reviewState
  if (!pageState.selectedId) return fileGroup?.files ?? null
  const node = selectedNode()
  return node && node.type !== 'file' ? focusedFiles() : null
}

/** Returns the open folders. Those of the selected file always are. New folders follow the initial rules. */
function openFolders(files: number, { pressing }: FileFacts, selected: string | undefined): Set<string> {
  treeFlags.treeOpenDirs ??= new Set()
  const { treeOpenDirs: open, treeKnownDirs: known } = treeFlags
  // A file that an agent adds can split an open folder such as "a/b" into two.
  const toSee = foldersAbove([...pressing, ...open])
  for (const [folder, depth] of foldersUnder(top)) {
    if (!known.has(folder) && (files <= FEW_FILES || depth < 2 || toSee.has(folder))) open.add(folder)
    known.add(folder)
  }
  for (const folder of foldersAbove(selected ? [selected] : [])) open.add(folder)
  return open
}

/** Opens or closes a folder. With `all`, also the folders in it. */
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

export function setAllFolders(open: boolean): void {
  treeFlags.treeOpenDirs = new Set(open ? [...allFolders(), GENERATED_GROUP] : [])
}

const allFolders = () => [...foldersUnder(top)].map(([folder]) => folder)

/** Moves the cursor without redrawing the tree, which may be long. */
export function setTreeCursor(key: string | null): void {
  treeFlags.treeCursor = key
  const at = placeOf(key)
  if (at >= 0) visibleRows.show(at, 'nearest')
  markCursor()
}

const placeOf = (key: string | null) => rows.findIndex((row) => row.key === key)

function markCursor(): void {
  const tree = byId('ftree')
  const row = visibleRows.element(placeOf(treeFlags.treeCursor)) ?? null
  tree.querySelector('.cursor')?.classList.remove('cursor')
  row?.classList.add('cursor')
  tree.ariaActiveDescendantElement = row
}

/** Shortens the names in a row, or in all visible rows, to the available width. */
export function fitTreeNames(row?: Element): void {
  if (changeOpen()) fitChangeNames(row ?? visibleRows.visible())
}

/** Scrolls to a newly selected file, but only once, since the user may scroll away from it. */
function scrollOnce(selected: string): void {
  const now = `${pageState.openId}|${selected}`
  const at = placeOf(selected)
  if (at < 0 || now === treeScrolledTo) return
  treeScrolledTo = now
  visibleRows.show(at, 'middle')
  markCursor()
}
