import type { Analysis, AnalysisFile } from '../../../common/records/analysis.ts'
import type { EntryNode, MapNode } from '../../../common/records/map.ts'
import { fileName } from '../../kit/pieces/text.ts'
import { perAnalysis } from '../state/per-analysis.ts'

export const filesByPath = perAnalysis(
  ({ files }): ReadonlyMap<string, AnalysisFile> => new Map(files.map((file) => [file.path, file])),
)

export const nodesById = perAnalysis(
  ({ nodes }): ReadonlyMap<string, MapNode> => new Map(nodes.map((node) => [node.id, node])),
)

/** The number of changed and related files by file name, ignoring folders. */
export const baseNames = perAnalysis(({ files, nodes }): ReadonlyMap<string, number> => {
  const counts = new Map<string, number>()
  const paths = new Set(files.map(({ path }) => path))
  for (const node of nodes) if (node.type === 'file') paths.add(node.file)
  for (const path of paths) {
    const name = fileName(path)
    counts.set(name, (counts.get(name) ?? 0) + 1)
  }
  return counts
})

/** The first entry point that each node calls, by node id. */
export const calledEntries = perAnalysis((analysis: Analysis): ReadonlyMap<string, EntryNode> => {
  const entries = new Map<string, EntryNode>()
  for (const { from, to } of analysis.edges) {
    const node = nodesById(analysis).get(to)
    if (node?.type === 'entry' && !entries.has(from)) entries.set(from, node)
  }
  return entries
})
