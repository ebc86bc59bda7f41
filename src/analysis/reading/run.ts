import type { AnalysisProgress } from '../../../common/records/analysis.ts'
import type { AgentRule, Atlas } from '../../../common/records/atlas.ts'
import type { DiffFile } from '../../../common/records/diff.ts'
import type { EffectOp } from '../../../common/records/findings.ts'
import type { CallPair, MapNode } from '../../../common/records/map.ts'
import type { Layer } from '../../../common/records/profile.ts'
import type { ReadFile } from '../../git/files/known-files.ts'
import type { Declared, FileList } from '../../packs/contract.ts'
import { functionsOf } from '../../packs/registry.ts'
import { DATA } from '../../packs/shared/project.ts'
import type { AnalysisConfig } from '../rules/config.ts'
import type { Findings } from './findings.ts'
import type { Edges } from './map.ts'

/** A changed file, with the results of the analysis steps. */
export interface ChangedFile extends DiffFile {
  /** The text in the worktree; '' if the file is deleted, too large or unreadable. */
  content: string
  layer: Layer
  /** Sorted by line, followed by those that only the whole text reveals. */
  ops: EffectOp[]
  /** Sorted by line. */
  fns: Declared[]
  /** Only set for files on the map that have a text. */
  callPairs?: CallPairs
}

export interface CallPairs {
  /** Calls into other files, by path. */
  byFile: ReadonlyMap<string, readonly CallPair[]>
  /** Calls within the file, by calling function. */
  local: ReadonlyMap<string, readonly string[]>
  /** The files for which `byFile` is complete. Others may have further calls. */
  named: ReadonlySet<string>
}

/** The inputs of an analysis, and the results of its steps. */
export interface Run {
  /** The top folder of the worktree. */
  readonly repo: string
  readonly base: string
  /** The commit of `base` when the run started; `base` itself if it has none. */
  readonly commit: string
  readonly config: AnalysisConfig
  readonly atlas: Atlas | null
  /** The repository's written rules for agents. */
  readonly rules: readonly AgentRule[]
  /** The changed files that are analyzed, in the order of the diff. */
  readonly files: readonly ChangedFile[]
  /** The changed files that are only listed: binary files, lock files and build output. */
  readonly unread: readonly DiffFile[]
  /** The number of new files that are only counted, by folder. */
  readonly unlisted: Readonly<Record<string, number>>
  /** The `files` to review as code, including styles and SQL, but without tests, configuration and docs. */
  readonly reviewed: readonly ChangedFile[]
  /** The files of `reviewed`, by path. */
  readonly reviewedAt: ReadonlyMap<string, ChangedFile>
  /** All paths of the worktree, in git's order. */
  readonly workingFiles: FileList
  /** All paths at the base. */
  readonly baseFiles: readonly string[]
  readonly nodes: Map<string, MapNode>
  readonly edges: Edges
  /** Returns what a reading finds in a file of the worktree. Cached across runs until the file changes. */
  readonly known: ReadFile
  /** Caches results across runs. They depend on the texts and readings that are requested through this run. */
  readonly findings: Findings
  /** Makes the current finding depend on the text of a file, even if that has already been read. */
  see(path: string): void
  /** Makes the current finding depend on the text and the diff of a changed file. */
  seeChange(path: string): void
  /** Returns the text of any file in the worktree. */
  textOf(path: string): string
  report(progress: AnalysisProgress): void
  /** Returns a hash of everything that determines the result: change, base, atlas, profile and Quillo's code. */
  sign(): string
}

/** Returns the side effects of the change, file by file. */
export const opsOf = (run: Pick<Run, 'reviewed'>): EffectOp[] => run.reviewed.flatMap(({ ops }) => ops)

/** Returns the reviewed files that may contain code. Translations are often much longer than all of them. */
export const reviewedCode = ({ reviewed }: Pick<Run, 'reviewed'>): ChangedFile[] =>
  reviewed.filter(({ path }) => !DATA.test(path))

/** Returns the functions of a file, sorted by line. */
export const functionsAt = ({ known }: Pick<Run, 'known'>, path: string): Declared[] => known(path, functionsOf)

/** A reading that returns a new object each time a text is read, so an equal object means that the text hasn't changed. */
export const textIdentity = (): object => ({})

/** A reading that returns whether a file is empty or missing. */
export const isEmpty = (text: string): boolean => !text
