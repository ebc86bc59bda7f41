import { redraw, setView } from '../../core/state/redraw.ts'
import { changedOnly } from '../../core/state/review-state.ts'
import { treeFlags } from '../../core/state/state.ts'
import { toggleViewed } from '../../core/viewed.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import { setChangedOnly } from '../../review/map/filters.ts'
import { openFileAt } from '../../review/model/selection.ts'
import { showTreeCursor } from './cursors.ts'
import { layoutSidebar, startSplit } from './split.ts'
import { startFilePicker } from './steps/file-picker.ts'
import { stepFile } from './steps/file-steps.ts'
import { startFilesMenu } from './tree/options-menu.ts'
import { fitTreeNames, renderFileTree, setTreeCursor, toggleTreeFolder } from './tree/tree.ts'
import { GENERATED_GROUP } from './tree/tree-rows.ts'

/** The Files tree, and how it shares the sidebar with the changes. */
export function startFiles(): void {
  setView('tree', renderFileTree)
  setView('sidebar', layoutSidebar)
  draw(byId('searchBtn'), html`${icons.search}<span>Search or run…</span>${keysHtml('⌘K')}`)
  startSplit()
  startFilesMenu()
  startFilePicker()
  startRows()
  startFitting()
  layoutSidebar()
}

/** Shows only the changed files on the map, or all of them again. */
export function toggleChangedOnly(): void {
  setChangedOnly(!changedOnly.on)
  redraw('toolbar')
}

function startRows(): void {
  on('click', '#ftree [data-tdir]', (row, event) => {
    // A page has no way to keep the name of the generated group in its markup.
    const folder = row.classList.contains('group') ? GENERATED_GROUP : row.dataset.tdir!
    toggleTreeFolder(folder, (event as MouseEvent).altKey)
  })
  on('click', '#ftree [data-tfile]', ({ dataset }) => {
    setTreeCursor(dataset.tfile!)
    openFileAt(dataset.tfile!, undefined, { compose: false })
  })
  on('focus', '#ftree', (tree, { target }) => {
    // A click has a row of its own.
    if (target === tree && tree.matches(':focus-visible')) showTreeCursor()
  })
  on('click', '#ftree .vt', (button) => {
    toggleViewed(button.closest<HTMLElement>('[data-tfile]')!.dataset.tfile!)
  })
  on('click', '#viewedCount', () => stepFile(1, true))
  on('enter', '#ftree [data-tfile]', (row) => {
    hover(row.dataset.tfile!)
    fitTreeNames(row)
  })
  on('leave', '#ftree [data-tfile]', (row) => {
    hover(null)
    requestAnimationFrame(() => fitTreeNames(row))
  })
  // The row under the pointer may have gone without being left.
  on('leave', '#ftree', () => hover(null))
}

let shownHover: string | null = null

/** Has the map show the box of the file under the pointer: once for a way over many rows. */
function hover(file: string | null): void {
  treeFlags.treeHoverFile = file
  requestAnimationFrame(() => {
    if (treeFlags.treeHoverFile === shownHover) return
    shownHover = treeFlags.treeHoverFile
    redraw('map')
  })
}

/** Names are cut for the room that they have, which changes with the sidebar and when the fonts have come. */
function startFitting(): void {
  void document.fonts.ready.then(() => fitTreeNames())
  const tree = byId('ftree')
  tree.addEventListener('scroll', () => requestAnimationFrame(() => fitTreeNames()), { passive: true })
  new ResizeObserver(() => {
    const width = Math.round(tree.clientWidth)
    if (width === treeFlags.treeW) return
    treeFlags.treeW = width
    fitTreeNames()
  }).observe(tree)
}
