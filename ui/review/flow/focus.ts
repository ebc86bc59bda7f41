import type { Analysis } from '../../../common/records/analysis.ts'
import type { EntryNode } from '../../../common/records/map.ts'
import { perAnalysis } from '../../core/state/per-analysis.ts'
import { edgesIn, edgesOut, findNode } from './analysis-index.ts'
import { EdgeSet } from './edge-set.ts'
import { type Trace, traceEntry } from './traces.ts'

/** Nodes and edges that are highlighted together on the map. Edges are indexes in the analysis. */
export interface RouteGraph {
  nodes: ReadonlySet<string>
  edges: ReadonlySet<number>
}

/** By the ids of the path. */
const focuses = perAnalysis(() => new Map<string, RouteGraph>())

/** The routes from each entry point, by its id. */
export const entryTraces = perAnalysis((analysis): ReadonlyMap<string, Trace> => {
  const entries = analysis.nodes.filter((node) => node.type === 'entry')
  return new Map(entries.map((node) => [node.id, traceEntry(analysis, node)]))
})

/** Returns the entry points with a route through a node. */
export function entriesReaching(analysis: Analysis, id: string): EntryNode[] {
  const known = entryTraces(analysis)
  return analysis.nodes.filter((node): node is EntryNode => known.get(node.id)?.nodes.has(id) ?? false)
}

/** Returns what to highlight for a selected path: the routes through all of its nodes. Null for an empty path. */
export function pathFocus(analysis: Analysis, ids: readonly string[]): RouteGraph | null {
  if (ids.length === 0) return null
  const known = focuses(analysis)
  const key = ids.join('\n')
  const focus = known.get(key) ?? findFocus(analysis, ids)
  known.set(key, focus)
  return focus
}

function findFocus(analysis: Analysis, ids: readonly string[]): RouteGraph {
  const last = ids.at(-1)!
  const own = ids.length === 1 && entryTraces(analysis).get(last)
  if (own) return own
  const before = pathFocus(analysis, ids.slice(0, -1))
  const base = before?.nodes.has(last) ? before : neighborhood(analysis, last)
  const down = walk(analysis, last, base.edges, 'from')
  const up = walk(analysis, last, base.edges, 'to')
  return {
    nodes: new Set([...down, ...up]),
    edges: new EdgeSet(
      analysis.edges.length,
      [...base.edges].filter((at) => down.has(analysis.edges[at]!.from) || up.has(analysis.edges[at]!.to)),
    ),
  }
}

/**
 * Returns all routes through a node, and its own edges. For an effect, leaves out the other effects on these routes.
 */
function neighborhood(analysis: Analysis, id: string): Pick<RouteGraph, 'edges'> {
  const edgesFrom = edgesOut(analysis)
  const edgesTo = edgesIn(analysis)
  const touching = [...(edgesFrom.get(id) ?? []), ...(edgesTo.get(id) ?? [])]
  const edges = new EdgeSet(analysis.edges.length, touching)
  for (const trace of entryTraces(analysis).values()) if (trace.nodes.has(id)) edges.join(trace.edges)
  const isSink = (node: string) => findNode(analysis, node)?.type === 'sink'
  if (!isSink(id)) return { edges }
  const others = (at: number) => analysis.edges[at]!.to !== id && isSink(analysis.edges[at]!.to)
  return {
    edges: new EdgeSet(
      analysis.edges.length,
      [...edges].filter((at) => !others(at)),
    ),
  }
}

/** Returns a node and everything that can be reached from it along some edges, or against their direction. */
function walk(analysis: Analysis, start: string, edges: ReadonlySet<number>, end: 'from' | 'to'): Set<string> {
  const edgesFrom = edgesOut(analysis)
  const edgesTo = edgesIn(analysis)
  const [leading, other] = end === 'from' ? ([edgesFrom, 'to'] as const) : ([edgesTo, 'from'] as const)
  const reached = new Set([start])
  // The loop also visits the nodes that it adds.
  for (const id of reached) {
    for (const at of leading.get(id) ?? []) if (edges.has(at)) reached.add(analysis.edges[at]![other])
  }
  return reached
}

/** Returns the edges on the way from each node of a path to the next. */
export function pathEdges(analysis: Analysis, ids: readonly string[], focus: RouteGraph | null): ReadonlySet<number> {
  const between = new EdgeSet(analysis.edges.length)
  if (!focus) return between
  for (const [at, to] of ids.slice(1).entries()) {
    const down = walk(analysis, ids[at]!, focus.edges, 'from')
    const up = walk(analysis, to, focus.edges, 'to')
    for (const edge of focus.edges) {
      if (down.has(analysis.edges[edge]!.from) && up.has(analysis.edges[edge]!.to)) between.add(edge)
    }
  }
  return between
}

/** Returns these nodes with all edges between them. */
export function graphOfNodes(analysis: Analysis, ids: Iterable<string>): RouteGraph {
  const nodes = new Set(ids)
  const edgesFrom = edgesOut(analysis)
  const edges = new EdgeSet(analysis.edges.length)
  for (const id of nodes) {
    for (const at of edgesFrom.get(id) ?? []) if (nodes.has(analysis.edges[at]!.to)) edges.add(at)
  }
  return { nodes, edges }
}
