import { addTo } from '../../../../common/group-by.ts'
import type { FileNode, MapNode } from '../../../../common/records/map.ts'
import { compareNames } from '../../../kit/pieces/text.ts'
import type { Fold, ViewEdge, ViewGraph } from '../../model/map-records.ts'
import { changeKind, isContextFile } from './graph.ts'

/** The number of a screen's callers that always have their own box. */
const SHOWN_CALLERS = 3

/**
 * Combines the less important unchanged callers of each changed screen into one box. `openKeys` has the folds that the
 * user has opened. The returned folds are keyed by the ids of their boxes.
 */
export function foldUiCallers(
  graph: ViewGraph,
  changeId: string,
  openKeys: ReadonlySet<string>,
): { graph: ViewGraph; folds: Map<string, Fold> } {
  const folds = new Map<string, Fold>()
  const boxes: FileNode[] = []
  const links: ViewEdge[] = []
  const folded = new Set<string>()
  const gone = new Set<string>()
  const { callersOf, weightOf } = uiCallers(graph)
  for (const screen of graph.nodes) {
    if (screen.type !== 'file' || screen.layer !== 'ui' || !changeKind(screen)) continue
    const callers = (callersOf.get(screen.id) ?? []).filter((caller) => !folded.has(caller.id))
    const lesser = callers
      .sort((a, b) => weightOf(b) - weightOf(a) || compareNames(a.label, b.label))
      .slice(SHOWN_CALLERS)
    if (lesser.length === 0) continue
    const id = `more:${screen.id}`
    const key = `${changeId}|${screen.id}`
    const open = openKeys.has(key)
    folds.set(id, { key, names: lesser.map((caller) => caller.label), open })
    boxes.push(foldBox(id, open ? 'Show fewer' : `+${lesser.length} more`))
    for (const caller of lesser) {
      folded.add(caller.id)
      if (!open) gone.add(caller.id)
    }
    if (!open) links.push({ from: id, to: screen.id, kind: 'call', labels: [], indirect: false, ways: 1, indices: [] })
  }
  if (folds.size === 0) return { graph, folds }
  return {
    graph: {
      nodes: [...graph.nodes.filter((node) => !gone.has(node.id)), ...boxes],
      edges: [...graph.edges.filter((edge) => !gone.has(edge.from) && !gone.has(edge.to)), ...links],
      hidden: graph.hidden + gone.size,
    },
    folds,
  }
}

/** Returns the unchanged UI files that lead to each node, and how often each of them leads to changed files. */
function uiCallers({ nodes, edges }: ViewGraph) {
  const byId = new Map(nodes.map((node) => [node.id, node]))
  const callersOf = new Map<string, MapNode[]>()
  const weights = new Map<string, number>()
  for (const { from, to, ways } of edges) {
    const caller = byId.get(from)!
    if (!isContextFile(caller) || caller.layer !== 'ui') continue
    addTo(callersOf, to, caller)
    if (changeKind(byId.get(to)!)) weights.set(from, (weights.get(from) ?? 0) + ways)
  }
  return { callersOf, weightOf: (caller: MapNode) => weights.get(caller.id) ?? 0 }
}

function foldBox(id: string, label: string): FileNode {
  return { id, type: 'file', layer: 'ui', label, sub: '', file: '', status: 'context', col: 0 }
}
