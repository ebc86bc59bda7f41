import { closeLayer, toggleLayer } from '../../../core/layers/layers.ts'
import { on } from '../../../kit/events.ts'
import { filesMenu } from './headings.ts'
import { renderFileTree, setAllFolders } from './tree.ts'
import { flowOrder, showPassThrough } from './tree-prefs.ts'

const ACTIONS: Record<string, () => void> = {
  expand: () => setAllFolders(true),
  collapse: () => setAllFolders(false),
  pass: () => (showPassThrough.on = !showPassThrough.on),
  tree: () => (flowOrder.on = false),
  flow: () => (flowOrder.on = true),
}

export function startFilesMenu(): void {
  on('click', '#filesOptions', () => toggleLayer(filesMenu))
  on('click', '#filesMenu [data-do]', ({ dataset }) => {
    closeLayer(filesMenu)
    ACTIONS[dataset.do!]!()
    renderFileTree()
  })
}
