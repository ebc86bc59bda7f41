import { useStore, ViewportPortal } from '@xyflow/react'
import { memo, useMemo } from 'react'
import type { MapLink } from '../../model/map-records.ts'
import type { Rect } from '../layout/geometry.ts'
import { type LinkPath, linkPaths } from '../layout/link-paths.ts'
import type { BoxNode } from './graph-view.ts'

/** Links are rendered again when the view has moved by this much. */
const STEP = 800

/**
 * Renders all links together. The graph library would create an element for each one and search all of them whenever
 * one changes, which takes much longer than a frame.
 */
export const LinksView = memo(function LinksView({ links, nodes }: { links: readonly MapLink[]; nodes: BoxNode[] }) {
  const left = useStore(({ transform: [x, , zoom] }) => Math.floor(-x / zoom / STEP))
  const top = useStore(({ transform: [, y, zoom] }) => Math.floor(-y / zoom / STEP))
  const right = useStore(({ transform: [x, , zoom], width }) => Math.ceil((width - x) / zoom / STEP))
  const bottom = useStore(({ transform: [, y, zoom], height }) => Math.ceil((height - y) / zoom / STEP))
  const rects = useMemo(() => new Map<string, Rect>(nodes.map((node) => [node.id, node.data.rect])), [nodes])
  const sight = { x: left * STEP, y: top * STEP, width: (right - left) * STEP, height: (bottom - top) * STEP }
  const { plain, lit } = linkPaths(links, rects, sight)
  return (
    <ViewportPortal>
      <Paths of={plain} className="links" />
      <Paths of={lit} className="links lit" />
    </ViewportPortal>
  )
})

function Paths({ of, className }: { of: readonly LinkPath[]; className: string }) {
  return (
    <svg className={className} aria-hidden="true">
      {of.map(({ cls, d }) => (
        <path key={cls} className={cls} d={d} />
      ))}
    </svg>
  )
}
