import { groupBy } from '../../../common/group-by.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { DiffLine } from '../../../common/records/diff.ts'
import type { EffectOp } from '../../../common/records/findings.ts'
import type { FileNode, MapNode } from '../../../common/records/map.ts'
import { changeIndex } from '../../core/change-index.ts'
import { fileName } from '../../kit/text.ts'

/** Look-ups that the review room makes of an analysis, each when it is first asked for. */
export interface AnalysisIndex {
  /** Positions in `edges` of the edges that leave a node, and of those that lead to it, by node id. */
  readonly edgesFrom: ReadonlyMap<string, readonly number[]>
  readonly edgesTo: ReadonlyMap<string, readonly number[]>
  readonly opsByFile: ReadonlyMap<string, readonly EffectOp[]>
  readonly addedLines: ReadonlyMap<string, readonly DiffLine[]>
  /** Changed files that neither have a box nor hold an entry point, by id. They have no column. */
  readonly madeUpNodes: ReadonlyMap<string, FileNode>
}

const indexes = new WeakMap<Analysis, AnalysisIndex>()

export function analysisIndex(analysis: Analysis): AnalysisIndex {
  const index = indexes.get(analysis) ?? new LazyIndex(analysis)
  indexes.set(analysis, index)
  return index
}

/** A box of the map, or what stands for a changed file without one. */
export function findNode(analysis: Analysis, id: string): MapNode | undefined {
  return changeIndex(analysis).nodes.get(id) ?? analysisIndex(analysis).madeUpNodes.get(id)
}

class LazyIndex implements AnalysisIndex {
  readonly #analysis: Analysis
  #edgesFrom?: ReadonlyMap<string, readonly number[]>
  #edgesTo?: ReadonlyMap<string, readonly number[]>
  #opsByFile?: ReadonlyMap<string, readonly EffectOp[]>
  #addedLines?: ReadonlyMap<string, readonly DiffLine[]>
  #madeUpNodes?: ReadonlyMap<string, FileNode>

  constructor(analysis: Analysis) {
    this.#analysis = analysis
  }

  get edgesFrom() {
    this.#edgesFrom ??= groupBy([...this.#analysis.edges.keys()], (at) => this.#analysis.edges[at]!.from)
    return this.#edgesFrom
  }

  get edgesTo() {
    this.#edgesTo ??= groupBy([...this.#analysis.edges.keys()], (at) => this.#analysis.edges[at]!.to)
    return this.#edgesTo
  }

  get opsByFile() {
    this.#opsByFile ??= groupBy(this.#analysis.ops, (op) => op.file)
    return this.#opsByFile
  }

  get addedLines() {
    this.#addedLines ??= new Map(
      this.#analysis.files.map(({ path, hunks }) => [
        path,
        hunks.flatMap(({ lines }) => lines.filter((line) => line.t === '+')),
      ]),
    )
    return this.#addedLines
  }

  get madeUpNodes() {
    this.#madeUpNodes ??= filesWithoutBox(this.#analysis)
    return this.#madeUpNodes
  }
}

function filesWithoutBox(analysis: Analysis): Map<string, FileNode> {
  const { nodes } = changeIndex(analysis)
  const holdEntries = new Set(analysis.nodes.flatMap((node) => (node.type === 'entry' ? [node.file] : [])))
  const made = new Map<string, FileNode>()
  for (const { path, status, layer, added, removed } of analysis.files) {
    const id = `file:${path}`
    if (nodes.has(id) || holdEntries.has(path)) continue
    const label = fileName(path)
    made.set(id, { id, type: 'file', file: path, status, layer, label, sub: '', col: -1, added, removed })
  }
  return made
}
