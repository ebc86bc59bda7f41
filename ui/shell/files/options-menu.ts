import { openLayer } from '../../core/layers.ts'
import { treeFlags } from '../../core/state.ts'
import { on } from '../../kit/events.ts'
import { menuLayer } from '../open/menu-layer.ts'
import { drawHeadings } from './headings.ts'
import { renderFileTree, setAllFolders } from './tree.ts'
import { flowOrder, showPassThrough } from './tree-prefs.ts'

const menu = menuLayer('filesMenu', 'filesOptions', () => setOpen(false))

const ACTIONS: Record<string, () => void> = {
  expand: () => setAllFolders(true),
  collapse: () => setAllFolders(false),
  pass: () => (showPassThrough.on = !showPassThrough.on),
  tree: () => (flowOrder.on = false),
  flow: () => (flowOrder.on = true),
}

/** The menu with what the tree can show, and in which order. */
export function startFilesMenu(): void {
  on('click', '#filesOptions', () => setOpen(!treeFlags.filesMenu))
  on('click', '#filesMenu [data-do]', ({ dataset }) => {
    setOpen(false)
    ACTIONS[dataset.do!]!()
    renderFileTree()
  })
}

function setOpen(open: boolean): void {
  treeFlags.filesMenu = open
  drawHeadings()
  if (open) openLayer(menu)
}
