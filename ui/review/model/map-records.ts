import type { MapEdge, MapNode } from '../../../common/records/map.ts'
import type { Html } from '../../kit/markup/html.ts'

/** All ways from one drawn box to another, taken together. Some may lead through boxes that are not drawn. */
export interface ViewEdge {
  from: string
  to: string
  /** The strongest of their kinds. */
  kind: MapEdge['kind']
  /** What those that aren't calls do, in words. */
  labels: readonly string[]
  /** None of them is direct. */
  indirect: boolean
  /** How many there are. */
  ways: number
  /** The edges of the analysis that they go along, by position. */
  indices: number[]
}

/** What of a change the map shows. */
export interface ViewGraph {
  nodes: readonly MapNode[]
  edges: readonly ViewEdge[]
  /** How many nodes are left out. */
  hidden: number
}

/** A box that stands for the lesser callers of a screen, or that puts them away again. */
export interface Fold {
  /** Change id, "|" and the screen's node id. */
  key: string
  names: string[]
  open: boolean
}

/** A box, ready to be drawn. */
export interface MapBox {
  id: string
  x: number
  y: number
  /** Class words. */
  cls: string
  glyph: Html | null
  label: string
  /** The second line. */
  kind: string
  /** Only on an open fold. */
  compact: boolean
  /** The tip, a line each. */
  title: string
  sev: 'bad' | 'warn' | null
  stat: { added: number; removed: number } | null
  selected: boolean
  /** A risk to settle before merging. */
  bang?: string
}

/** All links from one box to another, drawn as one. */
export interface MapLink {
  /** The source's id, "|" and the target's. */
  id: string
  source: string
  target: string
  /** A class word. */
  kind: string
  indirect: boolean
  /** 1 is lit, 2 lies on the selected path. */
  rank: 0 | 1 | 2
}
