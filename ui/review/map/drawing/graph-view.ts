import type { Node } from '@xyflow/react'
import { sameItems } from '../../../../common/same-items.ts'
import type { MapBox } from '../../model/map-records.ts'
import type { Rect } from '../layout/geometry.ts'

export type BoxNode = Node<{ box: MapBox; rect: Rect }, 'box'>

/** Converts boxes to nodes. Unchanged ones stay the same object, so that they aren't rendered again. */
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
    // Prevents the library from rendering the box only to measure it.
    measured: { width, height },
    handles: [],
    data: { box, rect },
    className: box.cls,
    ariaRole: 'group',
    ariaLabel: [box.label, box.kind, box.bang].filter(Boolean).join(', '),
    domAttributes: { 'aria-roledescription': undefined },
    zIndex: /(^| )hl( |$)/.test(box.cls) ? 2 : 1,
  }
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
