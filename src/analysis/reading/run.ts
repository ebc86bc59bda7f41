import { basename, dirname } from 'node:path/posix'
import type { AnalysisProgress } from '../../../common/records/analysis.ts'
import type { AgentRule, Atlas } from '../../../common/records/atlas.ts'
import type { DiffFile } from '../../../common/records/diff.ts'
import type { EffectOp, EntryPoint } from '../../../common/records/findings.ts'
import type { CallPair, MapEdge, MapNode } from '../../../common/records/map.ts'
import type { Layer } from '../../../common/records/profile.ts'
import type { ReadFile } from '../../git/files/known-files.ts'
import type { Declared, FileList } from '../../packs/contract.ts'
import { functionsOf, LANGUAGES } from '../../packs/registry.ts'
import type { AnalysisConfig } from '../rules/config.ts'
import type { Findings } from './findings.ts'

/** A file of the change, with what the steps find out about it. */
export interface ChangedFile extends DiffFile {
  /** Its text in the worktree; '' when it is deleted or can't be read. */
  content: string
  layer: Layer
  /** In the order of the lines, then those that only the whole text shows. */
  ops: EffectOp[]
  /** Its functions by the line that starts each. */
  fns: Declared[]
  /** On files that have a text and a place on the map. */
  callPairs?: CallPairs
}

/** What the functions of one file call. */
export interface CallPairs {
  /** Calls into other files, by file. */
  byFile: ReadonlyMap<string, readonly CallPair[]>
  /** Calls within the file, by the calling function. */
  local: ReadonlyMap<string, readonly string[]>
  /** The files whose calls are all known; into others there may be more. */
  named: ReadonlySet<string>
}

/** What one analysis knows, and what its steps gather. */
export interface Run {
  /** The worktree's top folder. */
  readonly repo: string
  readonly base: string
  /** The commit that `base` named when the run began; `base` itself when it names none. */
  readonly commit: string
  readonly config: AnalysisConfig
  readonly atlas: Atlas | null
  /** What the repository's owners wrote down for their agents. */
  readonly rules: readonly AgentRule[]
  /** All files of the change, in the diff's order. */
  readonly files: readonly ChangedFile[]
  /** Those that a reviewer reads as code: no tests, configuration or prose, but styles and SQL too. */
  readonly reviewed: readonly ChangedFile[]
  /** The files of `reviewed` by their paths. */
  readonly reviewedAt: ReadonlyMap<string, ChangedFile>
  /** Every path of the worktree, in git's order. */
  readonly workingFiles: FileList
  /** Every path at the base. */
  readonly baseFiles: readonly string[]
  readonly nodes: Map<string, MapNode>
  readonly edges: Edges
  /** What a reading finds in a file of the worktree; it is remembered from run to run while the file stays as it is. */
  readonly known: ReadFile
  /** What was found before, and still holds. It rests on the texts and readings that were asked for here. */
  readonly findings: Findings
  /** Has what is being found rest on a file's text, also where others have read it. */
  see(path: string): void
  /** The same for a file of the change, with what was done to it. */
  seeChange(path: string): void
  /** The text of any file of the worktree. */
  textOf(path: string): string
  report(progress: AnalysisProgress): void
}

/** The change's side effects, in the order in which they were found. */
export const opsOf = (run: Pick<Run, 'reviewed'>): EffectOp[] => run.reviewed.flatMap(({ ops }) => ops)

type WithoutColumn<N> = N extends MapNode ? Omit<N, 'col'> : never

/** Adds a node, which gets its column later. One that has the id already stays as it is. */
export function addNode({ nodes }: Pick<Run, 'nodes'>, node: WithoutColumn<MapNode>): void {
  if (!nodes.has(node.id)) nodes.set(node.id, { ...node, col: 0 } as MapNode)
}

/** The edges of a run in the order in which they were added. */
export class Edges implements Iterable<MapEdge> {
  readonly #byEnds = new Map<string, MapEdge>()
  readonly #unknown = new Set<MapEdge>()

  /**
   * The edge with these ends and this label, added if there is none; the first one's kind stays. A node has no edge to
   * itself: what comes back then belongs to no one.
   */
  addEdge(wanted: Pick<MapEdge, 'from' | 'to' | 'kind' | 'label' | 'indirect'>): MapEdge {
    const key = [wanted.from, wanted.to, wanted.label].join('\0')
    const edge = this.#byEnds.get(key) ?? { ...wanted, fns: [] }
    if (edge.from !== edge.to) this.#byEnds.set(key, edge)
    return edge
  }

  /** Adds the calls that an edge stands for, none being an answer too; undefined when nobody can tell them. */
  addCalls(edge: MapEdge, calls: readonly CallPair[] | undefined): void {
    if (!calls) this.#unknown.add(edge)
    edge.calls ??= []
    for (const call of calls ?? [])
      if (!edge.calls.some(({ from, to }) => from === call.from && to === call.to)) edge.calls.push(call)
  }

  /** An edge some of whose calls nobody can tell loses the others, so that it is followed whole. */
  dropUnsureCalls(): void {
    for (const edge of this.#unknown) delete edge.calls
  }

  [Symbol.iterator](): Iterator<MapEdge> {
    return this.#byEnds.values()
  }
}

/** Every function of a file, by the line that starts each. */
export const functionsAt = ({ known }: Pick<Run, 'known'>, path: string): Declared[] => known(path, functionsOf)

/** Of a file that holds nothing, or isn't there. */
export const isEmpty = (text: string): boolean => !text

/** Adds to a list what isn't in it yet. */
export function addOnce<T>(list: T[], ...items: readonly T[]): void {
  for (const item of items) if (!list.includes(item)) list.push(item)
}

export const fileId = (path: string): string => `file:${path}`
export const entryId = (key: string): string => `op:${key}`
export const sinkId = (target: string): string => `sink:${target}`

/** How the map names a file: by its own name, with its folder below. */
export const fileLabel = (path: string): { label: string; sub: string } => ({
  label: basename(path),
  sub: dirname(path),
})

/** What edges to and from an entry point are labelled with. */
export const operationWord = ({ root }: Pick<EntryPoint, 'root'>): string => root.toLowerCase()

/** Longer lines are data or the work of a bundler; trying every rule on one would take minutes. */
export const LONGEST_LINE = 2000

/** A line as findings quote it. */
export const quoteLine = (line: string, most = 160): string => line.trim().slice(0, most)

/** The function around a line: of those that start at it or before, the last. They stand in the order of their lines. */
export function enclosingFn(fns: readonly Declared[], line: number): string | undefined {
  let [before, after] = [0, fns.length]
  while (before < after) {
    const middle = (before + after) >> 1
    if (fns[middle]!.line <= line) before = middle + 1
    else after = middle
  }
  return fns[before - 1]?.name
}

/** Test files that hold no entry points, by their names alone. */
export const TEST_FILE = /\.test\.|_test\.go$|(^|\/)test_[^/]*\.py$/

/** Whether a language reader claims the path. */
export const isSource = (path: string): boolean => LANGUAGES.some(({ files }) => files.test(path))

/** What the language readers claim, for searches. */
export const READER_GLOBS: readonly string[] = LANGUAGES.flatMap(({ globs }) => globs)
