import { isKnownEffect, type KnownEffect } from '../../../../common/effect-kinds.ts'
import { type ChangeKind, FILE_STATUSES } from '../../../../common/file-statuses.ts'
import type { Analysis } from '../../../../common/records/analysis.ts'
import type { MapEdge, MapNode } from '../../../../common/records/map.ts'
import { nodesById } from '../../../core/change/change-index.ts'
import { edgesIn, edgesOut } from '../../flow/analysis-index.ts'
import type { ViewEdge, ViewGraph } from '../../model/map-records.ts'

export interface GraphFilters {
  changedOnly: boolean
  showWiring: boolean
  hiddenKinds: ReadonlySet<ChangeKind>
  /** The ids of the file nodes that the map is limited to. Null for all. */
  chapter: ReadonlySet<string> | null
}

export function isContextFile(node: MapNode): boolean {
  return node.type === 'file' && node.status === 'context'
}

/** Undefined for everything except changed files. */
export function changeKind(node: MapNode): ChangeKind | undefined {
  if (node.type !== 'file' || node.status === 'context') return undefined
  return FILE_STATUSES[node.status].kind
}

/** Returns the node ids of changed files that only connect others. */
export function wiringFiles({ nodes, storyline }: Pick<Analysis, 'nodes' | 'storyline'>): Set<string> {
  const wires = (node: MapNode) => node.type === 'file' && storyline.tiers[node.file] === 'plumbing'
  return new Set(nodes.filter(wires).map((node) => node.id))
}

/**
 * Returns the part of a change that the map shows. Ways through hidden nodes become links of their own. `affected`
 * returns whether the change affects an unchanged file.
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
  // In a filtered map, leave out effects that no visible node leads to.
  const isLost = (node: MapNode) => filtered && hidden.size > 0 && node.type === 'sink' && !linked.has(node.id)
  const shown = nodes.filter((node) => !hidden.has(node.id) && !isLost(node))
  return { nodes: shown, edges, hidden: nodes.length - shown.length }
}

/** Returns unchanged files that lead only to changed ones and aren't affected by the change. */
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
 * Returns the nodes related to a part of the change: its files, the effects and entry points that these reach only
 * through unchanged files, and the affected files next to them.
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
    // The loop also visits the nodes that it adds.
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

function linksAround(analysis: Analysis, hidden: ReadonlySet<string>): ViewEdge[] {
  const nodes = nodesById(analysis)
  const links = new Map<string, ViewEdge>()
  const leadingAway: number[] = []
  for (const [at, { from, to, indirect = false }] of analysis.edges.entries()) {
    if (hidden.has(from) || !nodes.has(from) || !nodes.has(to)) continue
    if (hidden.has(to)) leadingAway.push(at)
    else addWay(links, wayAlong(analysis, from, [at], indirect))
  }
  // The ways out of a hidden node are the same for all edges that lead to it.
  const known = new Map<string, ViewEdge[]>()
  for (const at of leadingAway) {
    const { from, to } = analysis.edges[at]!
    const ways = known.get(to) ?? waysOut(analysis, hidden, to)
    known.set(to, ways)
    for (const way of ways) addWay(links, { ...way, from, indices: [at, ...way.indices] })
  }
  return [...links.values()]
}

/** Returns the ways from a hidden node through other hidden ones to visible nodes. */
function waysOut(analysis: Analysis, hidden: ReadonlySet<string>, start: string): ViewEdge[] {
  const nodes = nodesById(analysis)
  const edgesFrom = edgesOut(analysis)
  const ways = new Map<string, ViewEdge>()
  /** The edges from `start` to each hidden node on the way, by its id. */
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

/** A way has the kind and the label of its last edge. */
function wayAlong({ edges }: Analysis, from: string, indices: number[], indirect: boolean): ViewEdge {
  const { to, kind, label } = edges[indices.at(-1)!]!
  return { from, to, kind, labels: label && kind !== 'call' ? [label] : [], indirect, ways: 1, indices }
}

/** If a link stands for several ways, the strongest one determines its look. */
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

/** Calls are the weakest, and kinds defined in a profile the strongest. */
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
