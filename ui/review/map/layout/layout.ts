import { groupBy } from '../../../../common/group-by.ts'
import { COLUMNS } from '../../../../common/map-columns.ts'
import type { MapNode } from '../../../../common/records/map.ts'
import { COLUMN_LABELS } from '../../../kit/pieces/vocabulary.ts'
import type { ViewEdge, ViewGraph } from '../../model/map-records.ts'

export interface Place {
  x: number
  y: number
}

export interface MapLayout {
  /** The nodes with a position. */
  nodes: readonly MapNode[]
  places: ReadonlyMap<string, Place>
  links: readonly ViewEdge[]
  columns: readonly { label: string; x: number }[]
}

const LEFT = 16
const COLUMN_STEP = 248
const TOP = 30
const ROW_STEP = 76
const PASSES = 2
/** Below all rows. */
const LAST = 1_000_000

/** Places callers left of what they call, and each box at the height of its callers. Empty columns are omitted. */
export function layOut({ nodes, edges }: ViewGraph): MapLayout {
  // After an update, the engine may send a column that this page doesn't know yet. Put its boxes in the last one.
  const columnOf = ({ col }: MapNode) => Math.min(col, COLUMNS.length - 1)
  const columns = COLUMNS.map((column, col) => {
    return { label: COLUMN_LABELS[column], nodes: nodes.filter((node) => columnOf(node) === col) }
  })
    .filter((column) => column.nodes.length > 0)
    .map((column, at) => ({ ...column, x: LEFT + COLUMN_STEP * at }))
  const places = new Map<string, Place>()
  const place = ({ nodes, x }: (typeof columns)[number]) => {
    for (const [row, node] of nodes.entries()) places.set(node.id, { x, y: TOP + ROW_STEP * row })
  }
  columns.forEach(place)
  const edgesTo = groupBy(edges, (edge) => edge.to)
  for (let pass = 0; pass < PASSES; pass++) {
    for (const column of columns.slice(1)) {
      const heights = new Map(column.nodes.map(({ id }) => [id, meanHeight(edgesTo.get(id), places)]))
      column.nodes.sort((a, b) => heights.get(a.id)! - heights.get(b.id)!)
      place(column)
    }
  }
  return {
    nodes: nodes.filter((node) => places.has(node.id)),
    places,
    links: edges.filter(({ from, to }) => areApart(places.get(from), places.get(to))),
    columns: columns.map(({ label, x }) => ({ label, x })),
  }
}

/** Returns the mean height of the nodes that lead to a node. */
function meanHeight(edges: readonly ViewEdge[] = [], places: ReadonlyMap<string, Place>): number {
  let sum = 0
  let ways = 0
  for (const edge of edges) {
    const place = places.get(edge.from)
    if (!place) continue
    sum += place.y * edge.ways
    ways += edge.ways
  }
  return ways > 0 ? sum / ways : LAST
}

/** Adjacent boxes in a column need no line. */
function areApart(from: Place | undefined, to: Place | undefined): boolean {
  return from !== undefined && to !== undefined && (from.x !== to.x || Math.abs(from.y - to.y) > ROW_STEP)
}
