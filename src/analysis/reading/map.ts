import { basename, dirname } from 'node:path/posix'
import type { EntryPoint } from '../../../common/records/findings.ts'
import type { CallPair, MapEdge, MapNode } from '../../../common/records/map.ts'

type WithoutColumn<N> = N extends MapNode ? Omit<N, 'col'> : never

/** Adds a node, which gets its column later. One that has the id already stays as it is. */
export function addNode({ nodes }: { nodes: Map<string, MapNode> }, node: WithoutColumn<MapNode>): void {
  if (!nodes.has(node.id)) nodes.set(node.id, { ...node, col: 0 } as MapNode)
}

/** The edges of a run in the order in which they were added. */
export class Edges implements Iterable<MapEdge> {
  readonly #byEnds = new Map<string, MapEdge>()
  readonly #unknown = new Set<MapEdge>()

  /**
   * The edge with these ends and this label, added if there is none; the first one's kind stays. An edge from a node to
   * itself is given back as well, but isn't on the map.
   */
  addEdge(wanted: Pick<MapEdge, 'from' | 'to' | 'kind' | 'label' | 'indirect'>): MapEdge {
    const key = [wanted.from, wanted.to, wanted.label].join('\0')
    const edge = this.#byEnds.get(key) ?? { ...wanted, fns: [] }
    if (edge.from !== edge.to) this.#byEnds.set(key, edge)
    return edge
  }

  /** Adds calls that an edge stands for, possibly none; undefined says that they can't be told. */
  addCalls(edge: MapEdge, calls: readonly CallPair[] | undefined): void {
    if (!calls) this.#unknown.add(edge)
    edge.calls ??= []
    for (const call of calls ?? [])
      if (!edge.calls.some(({ from, to }) => from === call.from && to === call.to)) edge.calls.push(call)
  }

  /** Where some calls of an edge can't be told, takes the others away: so it is followed as a whole. */
  dropUnsureCalls(): void {
    for (const edge of this.#unknown) delete edge.calls
  }

  [Symbol.iterator](): Iterator<MapEdge> {
    return this.#byEnds.values()
  }
}

export const fileId = (path: string): string => `file:${path}`
export const entryId = (key: string): string => `op:${key}`
export const sinkId = (target: string): string => `sink:${target}`

/** How the map names a file: by its own name, with its folder below. */
export const fileLabel = (path: string): { label: string; sub: string } => ({
  label: basename(path),
  sub: dirname(path),
})

/** What edges to and from an entry point are labelled with. */
export const operationWord = ({ root }: Pick<EntryPoint, 'root'>): string => root.toLowerCase()
