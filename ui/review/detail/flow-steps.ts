import { groupBy } from '../../../common/group-by.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { MapEdge, MapNode, SinkNode } from '../../../common/records/map.ts'
import { oncePer, perAnalysis } from '../../core/state/per-analysis.ts'
import { findNode } from '../flow/analysis-index.ts'
import { EdgeSet } from '../flow/edge-set.ts'
import type { RouteGraph } from '../flow/focus.ts'

/** A node that comes next, with the edges that lead to it. */
export interface NextStep {
  node: MapNode
  edges: readonly MapEdge[]
}

/** What follows from what among the nodes that are lit. */
export interface FlowSteps {
  /** By column, then by name. */
  next(id: string): readonly NextStep[]
  /** The edges that lead to a node. */
  into(id: string): readonly MapEdge[]
  /** The effects that one comes to from a node, on whatever way. */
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
  return steps.sort((a, b) => a.node.col - b.node.col || a.node.label.localeCompare(b.node.label))
}

/**
 * Worked out for all nodes at once, from the effects up: with cycles, a walk down from one node can't tell what lies
 * below the others.
 */
function effectsBelow(sinks: readonly SinkNode[], into: FlowSteps['into']): FlowSteps['effectsBelow'] {
  const below = new Map<string, EdgeSet>()
  const own = new Map(sinks.map((sink, at) => [sink.id, new EdgeSet(sinks.length, [at])]))
  const waiting = new Set(own.keys())
  for (const id of waiting) {
    // Whatever is found below it later has it come by again.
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

/** The way from a node to each that one comes to from it: the ids behind the first, up to that node. */
export function waysFrom(start: string, { next }: FlowSteps): ReadonlyMap<string, readonly string[]> {
  const ways = new Map<string, readonly string[]>([[start, []]])
  // What is added here comes by as well.
  for (const [id, way] of ways) {
    for (const { node } of next(id)) if (!ways.has(node.id)) ways.set(node.id, [...way, node.id])
  }
  ways.delete(start)
  return ways
}
