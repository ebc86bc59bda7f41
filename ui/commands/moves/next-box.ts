import type { MapNode } from '../../../common/records/map.ts'

export interface LaidOutMap {
  nodes: readonly MapNode[]
  positions: ReadonlyMap<string, { x: number; y: number }>
  edges: readonly { from: string; to: string }[]
}

/**
 * Returns the box that an arrow key leads to. Left and right follow the connections, preferably those in `flow`; up and
 * down stay in the column.
 */
export function nextBox(
  { nodes, positions, edges }: LaidOutMap,
  key: string,
  from: string | null,
  flow: ReadonlySet<string> | undefined,
): string | undefined {
  const top = (id: string) => positions.get(id)?.y ?? 0
  const highest = (ids: readonly string[]) => ids.toSorted((a, b) => top(a) - top(b))[0]
  const box = nodes.find((node) => node.id === from)
  if (!box) return highest(nodes.filter((node) => node.type === 'entry').map((node) => node.id)) ?? nodes[0]?.id
  if (key === 'ArrowUp' || key === 'ArrowDown') {
    const column = nodes.filter((node) => node.col === box.col).sort((a, b) => top(a.id) - top(b.id))
    return column[column.indexOf(box) + (key === 'ArrowDown' ? 1 : -1)]?.id
  }
  const linked = edges.flatMap((edge) => {
    const [near, far] = key === 'ArrowRight' ? [edge.from, edge.to] : [edge.to, edge.from]
    return near === box.id && positions.has(far) ? far : []
  })
  return highest(linked.filter((id) => flow?.has(id))) ?? highest(linked)
}
