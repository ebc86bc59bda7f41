import { getBezierPath, Position } from '@xyflow/react'
import type { MapLink } from '../../model/map-records.ts'
import { BOX_H, BOX_W, type Rect } from './geometry.ts'

/** Links with the same look, drawn as one path, because a map may have thousands. */
export interface LinkPath {
  cls: string
  d: string
}

/** Returns the links that cross the visible part of the map, with the highlighted ones separately. */
export function linkPaths(
  links: readonly MapLink[],
  rects: ReadonlyMap<string, Rect>,
  sight: Rect,
): { plain: LinkPath[]; lit: LinkPath[] } {
  const plain = new Map<string, string>()
  const lit = new Map<string, string>()
  for (const { source, target, kind, indirect, rank } of links) {
    const from = rects.get(source)
    const to = rects.get(target)
    if (!from || !to || !comeBy(from, to, sight)) continue
    const { elbow, d } = linkPath(from, to)
    const cls = [elbow && 'elbow', kind, indirect && 'indirect', rank > 0 && 'hl', rank === 2 && 'chain']
    const key = cls.filter(Boolean).join(' ')
    const paths = rank > 0 ? lit : plain
    paths.set(key, (paths.get(key) ?? '') + d)
  }
  const listed = (paths: Map<string, string>) => Array.from(paths, ([cls, d]) => ({ cls, d }))
  return { plain: listed(plain), lit: listed(lit) }
}

function comeBy(a: Rect, b: Rect, sight: Rect): boolean {
  return (
    Math.min(a.x, b.x) - ELBOW_OUT < sight.x + sight.width &&
    Math.max(a.x + a.width, b.x + b.width) > sight.x &&
    Math.min(a.y, b.y) < sight.y + sight.height &&
    Math.max(laneUnder(a), b.y + b.height) > sight.y
  )
}

const ELBOW_OUT = 8

/** Returns the middle of the gap below a box. The half pixel keeps thin lines sharp. */
const laneUnder = ({ y, height }: Rect) => y + height + (height < BOX_H ? 4.5 : 8.5)
/** The distance from a column at which a link turns. */
const BEND = 20

/**
 * Draws a link from the right of a box to the left of one further right, or the other way round. Within a column, it
 * connects the left sides. Past other columns, it runs below its row, because behind their boxes it would seem to start
 * at one of them.
 */
export function linkPath(from: Rect, to: Rect): { elbow: boolean; d: string } {
  const [sourceY, targetY] = [from.y + from.height / 2, to.y + to.height / 2]
  if (Math.abs(from.x - to.x) <= 1) {
    return { elbow: true, d: `M${from.x},${sourceY}H${Math.min(from.x, to.x) - ELBOW_OUT}V${targetY}H${to.x}` }
  }
  const isBack = to.x < from.x
  const [sourceX, targetX] = isBack ? [from.x, to.x + to.width] : [from.x + from.width, to.x]
  if (Math.abs(targetX - sourceX) > BOX_W) {
    const lane = laneUnder(from)
    const bend = isBack ? -BEND : BEND
    const [out, into] = [sourceX + bend, targetX - bend]
    const d = `M${sourceX},${sourceY}C${out},${sourceY} ${sourceX},${lane} ${out},${lane}H${into}C${targetX},${lane} ${into},${targetY} ${targetX},${targetY}`
    return { elbow: false, d }
  }
  const [sourcePosition, targetPosition] = isBack ? [Position.Left, Position.Right] : [Position.Right, Position.Left]
  return { elbow: false, d: getBezierPath({ sourceX, sourceY, sourcePosition, targetX, targetY, targetPosition })[0] }
}
