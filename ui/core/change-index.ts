import type { Analysis, AnalysisFile } from '../../common/records/analysis.ts'
import type { EntryNode, MapNode } from '../../common/records/map.ts'
import { fileName } from '../kit/text.ts'

/** Look-ups into one analysis. Each is made when it is first asked for. */
export interface ChangeIndex {
  /** By path. */
  readonly files: ReadonlyMap<string, AnalysisFile>
  /** By id. */
  readonly nodes: ReadonlyMap<string, MapNode>
  /** How many files have a name, whatever their folder. */
  readonly baseNames: ReadonlyMap<string, number>
  /** The entry point that a node calls first, by the node's id. */
  readonly calledEntries: ReadonlyMap<string, EntryNode>
}

const indexes = new WeakMap<Analysis, ChangeIndex>()

export function changeIndex(analysis: Analysis): ChangeIndex {
  const index = indexes.get(analysis) ?? new LazyIndex(analysis)
  indexes.set(analysis, index)
  return index
}

class LazyIndex implements ChangeIndex {
  readonly #analysis: Analysis
  #files?: Map<string, AnalysisFile>
  #nodes?: Map<string, MapNode>
  #baseNames?: Map<string, number>
  #calledEntries?: Map<string, EntryNode>

  constructor(analysis: Analysis) {
    this.#analysis = analysis
  }

  get files() {
    this.#files ??= new Map(this.#analysis.files.map((file) => [file.path, file]))
    return this.#files
  }

  get nodes() {
    this.#nodes ??= new Map(this.#analysis.nodes.map((node) => [node.id, node]))
    return this.#nodes
  }

  get baseNames() {
    this.#baseNames ??= countNames(this.#analysis.files)
    return this.#baseNames
  }

  get calledEntries() {
    this.#calledEntries ??= firstEntries(this.#analysis, this.nodes)
    return this.#calledEntries
  }
}

function countNames(files: AnalysisFile[]): Map<string, number> {
  const counts = new Map<string, number>()
  for (const { path } of files) {
    const name = fileName(path)
    counts.set(name, (counts.get(name) ?? 0) + 1)
  }
  return counts
}

function firstEntries({ edges }: Analysis, nodes: ReadonlyMap<string, MapNode>): Map<string, EntryNode> {
  const entries = new Map<string, EntryNode>()
  for (const { from, to } of edges) {
    const node = nodes.get(to)
    if (node?.type === 'entry' && !entries.has(from)) entries.set(from, node)
  }
  return entries
}
