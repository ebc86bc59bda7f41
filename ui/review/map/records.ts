import type { MapEdge, MapNode } from '../../../common/records/map.ts'
import type { Html } from '../../kit/html.ts'

/** An edge between two boxes that are drawn. It may stand for a way through others that are not. */
export interface ViewEdge extends MapEdge {
  /** The edges of the analysis that it stands for, by their position. */
  indices: readonly number[]
}

/** What of a change the map shows. */
export interface ViewGraph {
  nodes: MapNode[]
  edges: ViewEdge[]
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
