import { basename } from 'node:path/posix'
import { COLUMN, COLUMNS, type Column } from '../../common/map-columns.ts'
import type { FileNode, MapNode } from '../../common/records/map.ts'
import type { Layer } from '../../common/records/profile.ts'
import { entryId } from './reading/map.ts'
import type { Run } from './reading/run.ts'

/** The layers whose files start in each column. All other files start in the services column. */
const LAYERS: Record<Column, readonly Layer[]> = {
  ui: ['ui'],
  entries: [],
  handlers: ['entry'],
  services: ['service'],
  data: ['data', 'migration'],
  effects: [],
}
const ROUNDS = 4

/** Sets the column of each node. Callers are placed to the left of what they call, if the layers allow it. */
export function setColumns({ nodes, edges }: Pick<Run, 'nodes' | 'edges'>, routeFiles: ReadonlySet<string>): void {
  for (const node of nodes.values()) node.col = columnOf(node)
  const called = new Set<string>()
  const calls: { from: FileNode; to: FileNode }[] = []
  for (const edge of edges) {
    called.add(edge.to)
    const [from, to] = [nodes.get(edge.from), nodes.get(edge.to)]
    if (from?.type === 'file' && to?.type === 'file') calls.push({ from, to })
  }
  for (let round = 0; round < ROUNDS; round++) {
    for (const { from, to } of calls) {
      const stays = to.layer === 'ui' || routeFiles.has(to.file) || from.status === 'context'
      if (!stays && to.col <= from.col && from.col < COLUMN.data) to.col = Math.max(COLUMN.handlers, from.col + 1)
    }
  }
  for (const { from, to } of calls)
    if (from.status === 'context' && from.layer !== 'ui' && !called.has(from.id))
      from.col = Math.max(COLUMN.handlers, Math.min(from.col, to.col - 1))
}

function columnOf({ type, layer }: MapNode): number {
  if (type !== 'file') return type === 'entry' ? COLUMN.entries : COLUMN.effects
  return COLUMN[COLUMNS.find((column) => LAYERS[column].includes(layer)) ?? 'services']
}

/** Adds the folder to the labels of files with the same name. */
export function tellApart(nodes: Iterable<MapNode>): void {
  const files = [...nodes].filter((node) => node.type === 'file')
  const counts = new Map<string, number>()
  for (const { label } of files) counts.set(label, (counts.get(label) ?? 0) + 1)
  for (const node of files) {
    const shared = (counts.get(node.label) ?? 0) > 1
    if (shared && node.sub && node.sub !== '.' && !node.label.includes('/'))
      node.label = `${basename(node.sub)}/${node.label}`
  }
}

/** Sorts the entry points among the nodes by the order of their keys. All other nodes stay where they are. */
export function inStoryOrder(list: readonly MapNode[], order: readonly string[]): MapNode[] {
  const ranks = new Map(order.map((key, rank) => [entryId(key), rank]))
  const rank = ({ id }: MapNode) => ranks.get(id) ?? order.length
  const entries = list.filter(({ type }) => type === 'entry').sort((a, b) => rank(a) - rank(b))
  let next = 0
  return list.map((node) => (node.type === 'entry' ? entries[next++]! : node))
}
