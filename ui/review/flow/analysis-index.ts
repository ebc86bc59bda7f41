import { groupBy } from '../../../common/group-by.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { DiffLine } from '../../../common/records/diff.ts'
import type { FileNode, MapNode } from '../../../common/records/map.ts'
import { nodesById } from '../../core/change/change-index.ts'
import { perAnalysis } from '../../core/state/per-analysis.ts'
import { fileName } from '../../kit/pieces/text.ts'

/** Indexes of the edges that leave a node, by its id. */
export const edgesOut = perAnalysis(({ edges }) => groupBy([...edges.keys()], (at) => edges[at]!.from))

/** Indexes of the edges that lead to a node, by its id. */
export const edgesIn = perAnalysis(({ edges }) => groupBy([...edges.keys()], (at) => edges[at]!.to))

export const opsByFile = perAnalysis(({ ops }) => groupBy(ops, (op) => op.file))

/**
 * Returns what the called methods of unchanged services do with an effect. A service's group stands for all of its
 * tables.
 */
export function serviceOpsOn({ viaServices }: Pick<Analysis, 'viaServices'>, id: string) {
  return viaServices.flatMap(({ service, ops }) => {
    const isGroup = id === `sink:group:${service}`
    const own = ops.filter(({ target }) => (isGroup ? target.startsWith('table:') : `sink:${target}` === id))
    return own.map((op) => ({ ...op, service, isGroup }))
  })
}

export const addedLines = perAnalysis(({ files }): ReadonlyMap<string, readonly DiffLine[]> => {
  const added = files.map(({ path, hunks }) => {
    return [path, hunks.flatMap(({ lines }) => lines.filter((line) => line.t === '+'))] as const
  })
  return new Map(added)
})

/** Returns a node of the map, or a generated one for a changed file that isn't on it. */
export function findNode(analysis: Analysis, id: string): MapNode | undefined {
  return nodesById(analysis).get(id) ?? madeUpNodes(analysis).get(id)
}

/** Nodes for changed files that neither are on the map nor contain an entry point, by id. Their column is -1. */
const madeUpNodes = perAnalysis((analysis) => {
  const holdEntries = new Set(analysis.nodes.flatMap((node) => (node.type === 'entry' ? [node.file] : [])))
  const made = new Map<string, FileNode>()
  for (const { path, status, layer, added, removed } of analysis.files) {
    const id = `file:${path}`
    if (nodesById(analysis).has(id) || holdEntries.has(path)) continue
    const label = fileName(path)
    made.set(id, { id, type: 'file', file: path, status, layer, label, sub: '', col: -1, added, removed })
  }
  return made
})
