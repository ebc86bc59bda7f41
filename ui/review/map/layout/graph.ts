import { isKnownEffect, type KnownEffect } from '../../../../common/effect-kinds.ts'
import type { Analysis } from '../../../../common/records/analysis.ts'
import type { MapEdge, MapNode } from '../../../../common/records/map.ts'
import { nodesById } from '../../../core/change/change-index.ts'
import { edgesIn, edgesOut } from '../../flow/analysis-index.ts'
import type { ViewEdge, ViewGraph } from '../../model/map-records.ts'
import type { ChangeKind } from '../../model/state.ts'

/** What the map is asked to leave out. */
export interface GraphFilters {
  changedOnly: boolean
  showWiring: boolean
  hiddenKinds: ReadonlySet<ChangeKind>
  /** The file nodes that the map is narrowed to. */
  chapter: ReadonlySet<string> | null
}

export function isContextFile(node: MapNode): boolean {
  return node.type === 'file' && node.status === 'context'
}

/** What became of a changed file; nothing for all else. */
export function changeKind(node: MapNode): ChangeKind | undefined {
  if (node.type !== 'file' || node.status === 'context') return undefined
  return node.status === 'added' || node.status === 'deleted' ? node.status : 'modified'
}

/** The change's files that only wire things together. */
export function wiringFiles({ nodes, storyline }: Pick<Analysis, 'nodes' | 'storyline'>): Set<string> {
  const wires = (node: MapNode) => node.type === 'file' && storyline.tiers[node.file] === 'plumbing'
  return new Set(nodes.filter(wires).map((node) => node.id))
}

/**
 * What the map shows of a change. Where nodes are left out, the ways through them become links of their own. `affected` tells
 * whether the change means something for an unchanged file.
 */
export function visibleGraph(
  analysis: Analysis,
  filters: GraphFilters,
  affected: (node: MapNode) => boolean,
): ViewGraph {
  const { nodes } = analysis
  const { changedOnly, showWiring, hiddenKinds, chapter } = filters
  const useless = uselessFiles(analysis)
  const wiring = showWiring ? new Set<string>() : wiringFiles(analysis)
  const kept = chapter && chapterNodes(analysis, chapter, affected)
  const isHidden = (node: MapNode) =>
    useless.has(node.id) ||
    wiring.has(node.id) ||
    (changedOnly && isContextFile(node)) ||
    hiddenKinds.has(changeKind(node)!) ||
    (kept !== null && !kept.has(node.id))
  const hidden = new Set(nodes.filter(isHidden).map((node) => node.id))
  const edges = linksAround(analysis, hidden)
  const filtered = changedOnly || wiring.size > 0 || chapter !== null || hiddenKinds.size > 0
  const linked = new Set(edges.map((edge) => edge.to))
  // Where only a part of the change is shown, an effect that nothing on the map leads to says nothing.
  const isLost = (node: MapNode) => filtered && hidden.size > 0 && node.type === 'sink' && !linked.has(node.id)
  const shown = nodes.filter((node) => !hidden.has(node.id) && !isLost(node))
  return { nodes: shown, edges, hidden: nodes.length - shown.length }
}

/** Unchanged files that point at the change without being affected by it. */
function uselessFiles(analysis: Analysis): Set<string> {
  const nodes = nodesById(analysis)
  const edgesFrom = edgesOut(analysis)
  const edgesTo = edgesIn(analysis)
  const isChanged = (id: string) => nodes.has(id) && changeKind(nodes.get(id)!) !== undefined
  const isUseless = (node: MapNode) =>
    node.type === 'file' &&
    node.status === 'context' &&
    node.impact?.kind === 'unaffected' &&
    !edgesTo.has(node.id) &&
    (edgesFrom.get(node.id) ?? []).every((at) => isChanged(analysis.edges[at]!.to))
  return new Set(analysis.nodes.filter(isUseless).map((node) => node.id))
}

/**
 * What a part of the change has to do with: its files, the effects and entry points that they reach through unchanged
 * files alone, and the affected files beside them.
 */
export function chapterNodes(
  analysis: Analysis,
  part: ReadonlySet<string>,
  affected: (node: MapNode) => boolean,
): Set<string> {
  const nodes = nodesById(analysis)
  const edgesFrom = edgesOut(analysis)
  const edgesTo = edgesIn(analysis)
  const kept = new Set(part)
  const follow = (edges: ReadonlyMap<string, readonly number[]>, end: 'from' | 'to', last: MapNode['type']) => {
    const walked = new Set(part)
    // What is added here comes by as well.
    for (const id of walked) {
      for (const at of edges.get(id) ?? []) {
        const node = nodes.get(analysis.edges[at]![end])
        if (!node) continue
        if (node.type === last || (part.has(id) && affected(node))) kept.add(node.id)
        if (isContextFile(node)) walked.add(node.id)
      }
    }
  }
  follow(edgesFrom, 'to', 'sink')
  follow(edgesTo, 'from', 'entry')
  return kept
}

/** The links between the nodes that are left. */
function linksAround(analysis: Analysis, hidden: ReadonlySet<string>): ViewEdge[] {
  const nodes = nodesById(analysis)
  const links = new Map<string, ViewEdge>()
  const leadingAway: number[] = []
  for (const [at, { from, to, indirect = false }] of analysis.edges.entries()) {
    if (hidden.has(from) || !nodes.has(from) || !nodes.has(to)) continue
    if (hidden.has(to)) leadingAway.push(at)
    else addWay(links, wayAlong(analysis, from, [at], indirect))
  }
  // What a hidden node leads to is the same wherever one comes from.
  const known = new Map<string, ViewEdge[]>()
  for (const at of leadingAway) {
    const { from, to } = analysis.edges[at]!
    const ways = known.get(to) ?? waysOut(analysis, hidden, to)
    known.set(to, ways)
    for (const way of ways) addWay(links, { ...way, from, indices: [at, ...way.indices] })
  }
  return [...links.values()]
}

/** Where one comes out of the hidden nodes, having come in at one of them. */
function waysOut(analysis: Analysis, hidden: ReadonlySet<string>, start: string): ViewEdge[] {
  const nodes = nodesById(analysis)
  const edgesFrom = edgesOut(analysis)
  const ways = new Map<string, ViewEdge>()
  /** The hidden nodes on the way, each with the edges that lead there. */
  const reached = new Map<string, number[]>([[start, []]])
  for (const [id, route] of reached) {
    for (const at of edgesFrom.get(id) ?? []) {
      const { to } = analysis.edges[at]!
      if (!nodes.has(to)) continue
      if (!hidden.has(to)) addWay(ways, wayAlong(analysis, start, [...route, at], true))
      else if (!reached.has(to)) reached.set(to, [...route, at])
    }
  }
  return [...ways.values()]
}

/** A way is what its last edge is. */
function wayAlong({ edges }: Analysis, from: string, indices: number[], indirect: boolean): ViewEdge {
  const { to, kind, label } = edges[indices.at(-1)!]!
  return { from, to, kind, labels: label && kind !== 'call' ? [label] : [], indirect, ways: 1, indices }
}

/** The strongest of several ways gives their link its look. */
const STRENGTH: Record<KnownEffect, number> = {
  schema: 7,
  write: 6,
  file: 5,
  external: 4,
  event: 3,
  cache: 2,
  read: 1,
  env: 0,
}

/** Calls are the weakest, and a profile's own kinds the strongest. */
function strengthOf(kind: MapEdge['kind']): number {
  if (isKnownEffect(kind)) return STRENGTH[kind]
  return kind === 'call' ? 0 : Number.POSITIVE_INFINITY
}

function addWay(links: Map<string, ViewEdge>, way: ViewEdge): void {
  const key = `${way.from}|${way.to}`
  const link = links.get(key)
  if (!link) {
    links.set(key, way)
    return
  }
  if (strengthOf(way.kind) > strengthOf(link.kind)) link.kind = way.kind
  link.labels = [...new Set([...link.labels, ...way.labels])]
  link.indirect &&= way.indirect
  link.ways += way.ways
  link.indices.push(...way.indices)
}
