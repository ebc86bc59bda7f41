import { ports } from '../../core/ports.ts'
import { redraw, type View } from '../../core/redraw.ts'
import { mapLayout } from '../../core/review-state.ts'
import { historyState, pageState } from '../../core/state.ts'
import { nextBox } from './next-box.ts'

const REST_AFTER_MS = 80

let resting: ReturnType<typeof setTimeout> | undefined

/** Moves the map's selection with an arrow key. The pane follows when the key is let go. */
export function moveOnMap(key: string): void {
  const { review } = ports
  const { layoutNodes, layoutPositions, layoutEdges } = mapLayout
  const map = { nodes: layoutNodes, positions: layoutPositions, edges: layoutEdges }
  const id = nextBox(map, key, pageState.sel, review.focusGraph()?.nodes)
  const node = id === undefined ? undefined : review.nodeById(id)
  if (!node) return
  historyState.replaceNextVisit = true
  review.setSelectionPath([node.id])
  pageState.tab = review.defaultTab(node)
  drawAll('strip', 'toolbar', 'map')
  clearTimeout(resting)
  resting = setTimeout(() => drawAll('pane', 'tree', 'header', 'place'), REST_AFTER_MS)
}

function drawAll(...views: View[]): void {
  for (const view of views) redraw(view)
}
