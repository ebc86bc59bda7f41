import { groupBy } from '../../../common/group-by.ts'
import { oncePer } from '../../../common/once.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { MapEdge, MapNode, SinkNode } from '../../../common/records/map.ts'
import { perAnalysis } from '../../core/state/per-analysis.ts'
import { compareNames } from '../../kit/pieces/text.ts'
import { findNode } from '../flow/analysis-index.ts'
import { EdgeSet } from '../flow/edge-set.ts'
import type { RouteGraph } from '../flow/focus.ts'

/** A direct successor of a node, with the edges that lead to it. */
export interface NextStep {
  node: MapNode
  edges: readonly MapEdge[]
}

/** The graph of the highlighted nodes. */
export interface FlowSteps {
  /** Direct successors, by column, then by name. */
  next(id: string): readonly NextStep[]
  /** Edges that lead directly to a node. */
  into(id: string): readonly MapEdge[]
  /** All effects downstream of a node. */
  effectsBelow(id: string): readonly SinkNode[]
}

export const flowSteps = perAnalysis((analysis) =>
  oncePer((focus: RouteGraph): FlowSteps => {
    const edges = [...focus.edges].map((at) => analysis.edges[at]!)
    const leaving = groupBy(edges, (edge) => edge.from)
    const entering = groupBy(edges, (edge) => edge.to)
    const into = (id: string) => entering.get(id) ?? []
    const ordered = new Map<string, NextStep[]>()
    return {
      next(id) {
        const steps = ordered.get(id) ?? nextSteps(analysis, leaving.get(id) ?? [])
        ordered.set(id, steps)
        return steps
      },
      into,
      effectsBelow: effectsBelow(
        [...focus.nodes].map((id) => findNode(analysis, id)).filter((node) => node?.type === 'sink'),
        into,
      ),
    }
  }),
)

function nextSteps(analysis: Analysis, leaving: readonly MapEdge[]): NextStep[] {
  const steps = [...groupBy(leaving, (edge) => edge.to)].flatMap(([id, edges]) => {
    const node = findNode(analysis, id)
    return node ? { node, edges } : []
  })
  return steps.sort((a, b) => a.node.col - b.node.col || compareNames(a.node.label, b.node.label))
}

/**
 * Computes the effects for all nodes at once, from the effects upwards. Caching a walk downwards would miss some in
 * cycles.
 */
function effectsBelow(sinks: readonly SinkNode[], into: FlowSteps['into']): FlowSteps['effectsBelow'] {
  const below = new Map<string, EdgeSet>()
  const own = new Map(sinks.map((sink, at) => [sink.id, new EdgeSet(sinks.length, [at])]))
  const waiting = new Set(own.keys())
  for (const id of waiting) {
    // Remove the node first, so that the loop visits it again if more effects are found below it.
    waiting.delete(id)
    const found = own.get(id) ?? below.get(id)!
    for (const { from } of into(id)) {
      const known = below.get(from) ?? new EdgeSet(sinks.length)
      below.set(from, known)
      if (known.join(found)) waiting.add(from)
    }
  }
  return (id) => [...(below.get(id) ?? [])].map((at) => sinks[at]!)
}

/**
 * Returns the shortest way to each node downstream: the ids after `start`, up to and including that node. By node id.
 */
export function waysFrom(start: string, { next }: FlowSteps): ReadonlyMap<string, readonly string[]> {
  const ways = new Map<string, readonly string[]>([[start, []]])
  // The loop also visits the ways that it adds.
  for (const [id, way] of ways) {
    for (const { node } of next(id)) if (!ways.has(node.id)) ways.set(node.id, [...way, node.id])
  }
  ways.delete(start)
  return ways
}
