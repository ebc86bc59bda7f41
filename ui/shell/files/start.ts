import { redraw, setView } from '../../core/state/redraw.ts'
import { changedOnly } from '../../core/state/review-state.ts'
import { treeFlags } from '../../core/state/state.ts'
import { toggleViewed } from '../../core/viewed.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { html } from '../../kit/markup/html.ts'
import { oncePerFrame } from '../../kit/markup/once-per-frame.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import { setChangedOnly } from '../../review/map/filters.ts'
import { openFileAt } from '../../review/model/selection.ts'
import { showTreeCursor } from './cursors.ts'
import { layoutSidebar, startSplit } from './split.ts'
import { startFilePicker } from './steps/file-picker.ts'
import { stepFile } from './steps/file-steps.ts'
import { startFilesMenu } from './tree/options-menu.ts'
import { fitTreeNames, renderFileTree, setTreeCursor, toggleTreeFolder, updateTree } from './tree/tree.ts'
import { GENERATED_GROUP } from './tree/tree-rows.ts'

/** The file tree, and the division of the sidebar. */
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

export function toggleChangedOnly(): void {
  setChangedOnly(!changedOnly.on)
  redraw('toolbar')
}

function startRows(): void {
  on('click', '#ftree [data-tdir]', (row, event) => {
    // HTML attributes can't contain the NUL character in the group's name.
    const folder = row.classList.contains('group') ? GENERATED_GROUP : row.dataset.tdir!
    toggleTreeFolder(folder, (event as MouseEvent).altKey)
  })
  on('click', '#ftree [data-tfile]', ({ dataset }) => {
    setTreeCursor(dataset.tfile!)
    openFileAt(dataset.tfile!, undefined, { compose: false })
  })
  on('focus', '#ftree', (tree, { target }) => {
    // A click sets the cursor to its own row.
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
  // A row that is removed under the pointer fires no event of its own.
  on('leave', '#ftree', () => hover(null))
}

let shownHover: string | null = null

/** Highlights the hovered file on the map, at most once per frame. */
function hover(file: string | null): void {
  treeFlags.treeHoverFile = file
  requestAnimationFrame(() => {
    if (treeFlags.treeHoverFile === shownHover) return
    shownHover = treeFlags.treeHoverFile
    redraw('map')
  })
}

/** Names are shortened to the available width, which changes with the sidebar and once the fonts have loaded. */
function startFitting(): void {
  void document.fonts.ready.then(() => fitTreeNames())
  const tree = byId('ftree')
  tree.addEventListener('scroll', oncePerFrame(updateTree), { passive: true })
  new ResizeObserver(() => {
    updateTree()
    const width = Math.round(tree.clientWidth)
    if (width === treeFlags.treeW) return
    treeFlags.treeW = width
    fitTreeNames()
  }).observe(tree)
}
