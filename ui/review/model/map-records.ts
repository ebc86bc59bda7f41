import type { MapEdge, MapNode } from '../../../common/records/map.ts'
import type { Html } from '../../kit/markup/html.ts'

/** All ways from one box to another, combined. Some may lead through hidden nodes. */
export interface ViewEdge {
  from: string
  to: string
  /** The strongest of their kinds. */
  kind: MapEdge['kind']
  /** Labels of the ways that aren't calls. */
  labels: readonly string[]
  /** Whether none of the ways is direct. */
  indirect: boolean
  ways: number
  /** Indexes of their edges in the analysis. */
  indices: number[]
}

export interface ViewGraph {
  nodes: readonly MapNode[]
  edges: readonly ViewEdge[]
  /** The number of hidden nodes. */
  hidden: number
}

/** A box that shows or hides the less important callers of a screen. */
export interface Fold {
  /** The change's id, `|` and the screen's node id. */
  key: string
  names: string[]
  open: boolean
}

export interface MapBox {
  id: string
  x: number
  y: number
  /** CSS classes. */
  cls: string
  glyph: Html | null
  label: string
  /** The second line. */
  kind: string
  /** Only set for an open fold. */
  compact: boolean
  /** The tooltip, which may have several lines. */
  title: string
  sev: 'bad' | 'warn' | null
  stat: { added: number; removed: number } | null
  selected: boolean
  /** The text of a risk that must be fixed before merging. */
  bang?: string
}

/** All links from one box to another, drawn as one. */
export interface MapLink {
  /** The source's id, `|` and the target's id. */
  id: string
  source: string
  target: string
  /** A CSS class. */
  kind: string
  indirect: boolean
  /** 1 for highlighted links, 2 for those on the selected path. */
  rank: 0 | 1 | 2
}
