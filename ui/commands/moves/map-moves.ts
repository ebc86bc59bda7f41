import { redraw, type View } from '../../core/state/redraw.ts'
import { mapLayout } from '../../core/state/review-state.ts'
import { historyState, pageState } from '../../core/state/state.ts'
import { focusGraph, nodeById, setSelectionPath } from '../../review/model/selection.ts'
import { defaultTab } from '../../review/model/tabs.ts'
import { nextBox } from './next-box.ts'

const REST_AFTER_MS = 80

let resting: ReturnType<typeof setTimeout> | undefined

/** Moves the selection on the map with an arrow key. While the key is held, the pane isn't drawn. */
export function moveOnMap(key: string): void {
  const { layoutNodes, layoutPositions, layoutEdges } = mapLayout
  const map = { nodes: layoutNodes, positions: layoutPositions, edges: layoutEdges }
  const id = nextBox(map, key, pageState.selectedId, focusGraph()?.nodes)
  const node = id === undefined ? undefined : nodeById(id)
  if (!node) return
  historyState.replaceNextVisit = true
  setSelectionPath([node.id])
  pageState.tab = defaultTab(node, pageState.analysis!)
  drawAll('strip', 'toolbar', 'map')
  clearTimeout(resting)
  resting = setTimeout(() => drawAll('pane', 'tree', 'header', 'place'), REST_AFTER_MS)
}

function drawAll(...views: View[]): void {
  for (const view of views) redraw(view)
}
