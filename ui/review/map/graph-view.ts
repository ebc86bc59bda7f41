import { type Edge, type Node, type NodeHandle, Position } from '@xyflow/react'
import { linkRoute, type Rect } from './geometry.ts'
import type { MapBox, MapLink } from './records.ts'

/** Boxes and links as the graph view takes them. */
export type BoxNode = Node<{ box: MapBox; rect: Rect }, 'box'>
export type LinkEdge = Edge

/** The boxes at their places. What is unchanged stays the same object, so that it isn't drawn again. */
export function toNodes(before: BoxNode[], boxes: readonly MapBox[], rectOf: (box: MapBox) => Rect): BoxNode[] {
  const known = new Map(before.map((node) => [node.id, node]))
  const nodes = boxes.map((box) => {
    const rect = rectOf(box)
    const old = known.get(box.id)
    return old && sameRect(old.data.rect, rect) && sameBoxData(old.data.box, box) ? old : boxNode(box, rect)
  })
  return sameItems(before, nodes) ? before : nodes
}

function boxNode(box: MapBox, rect: Rect): BoxNode {
  const { x, y, width, height } = rect
  return {
    id: box.id,
    type: 'box',
    position: { x, y },
    width,
    height,
    // Without sizes and handles of its own, each box would be drawn once to be measured.
    measured: { width, height },
    handles: handlesOf(width, height / 2),
    data: { box, rect },
    className: box.cls,
    zIndex: /(^| )hl( |$)/.test(box.cls) ? 2 : 1,
  }
}

function handlesOf(width: number, y: number): NodeHandle[] {
  const point = { y, width: 0, height: 0 }
  return [
    { ...point, id: 'l', type: 'target', x: 0, position: Position.Left },
    { ...point, id: 'bl', type: 'source', x: 0, position: Position.Left },
    { ...point, id: 'r', type: 'source', x: width, position: Position.Right },
    { ...point, id: 'br', type: 'target', x: width, position: Position.Right },
  ]
}

function sameRect(a: Rect, b: Rect): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height
}

export function sameBoxData(a: MapBox, b: MapBox): boolean {
  return (
    a.cls === b.cls &&
    a.label === b.label &&
    a.kind === b.kind &&
    a.title === b.title &&
    a.sev === b.sev &&
    a.bang === b.bang &&
    a.selected === b.selected &&
    a.compact === b.compact &&
    a.glyph?.text === b.glyph?.text &&
    a.stat?.added === b.stat?.added &&
    a.stat?.removed === b.stat?.removed
  )
}

const ENDS = {
  forward: { sourceHandle: 'r', targetHandle: 'l' },
  backward: { sourceHandle: 'bl', targetHandle: 'br' },
  elbow: { sourceHandle: 'bl', targetHandle: 'l', type: 'elbow' },
}

/** The links between the boxes where they are now; unchanged ones stay the same objects. */
export function toEdges(before: LinkEdge[], links: readonly MapLink[], nodes: readonly BoxNode[]): LinkEdge[] {
  const known = new Map(before.map((edge) => [edge.id, edge]))
  const rects = new Map(nodes.map((node) => [node.id, node.data.rect]))
  const edges = links.flatMap((link): LinkEdge | [] => {
    const [from, to] = [rects.get(link.source), rects.get(link.target)]
    if (!from || !to) return []
    const route = linkRoute(from, to)
    const words = [route === 'elbow' && 'elbow', link.kind, link.indirect && 'indirect', link.rank > 0 && 'hl']
    const className = [...words, link.rank === 2 && 'chain'].filter(Boolean).join(' ')
    const ends = ENDS[route]
    const old = known.get(link.id)
    if (
      old?.className === className &&
      old.sourceHandle === ends.sourceHandle &&
      old.targetHandle === ends.targetHandle
    )
      return old
    const { id, source, target, rank } = link
    return { id, source, target, ...ends, className, zIndex: rank, animated: rank === 2, interactionWidth: 0 }
  })
  return sameItems(before, edges) ? before : edges
}

function sameItems(before: readonly unknown[], after: readonly unknown[]): boolean {
  return before.length === after.length && before.every((item, at) => item === after[at])
}
