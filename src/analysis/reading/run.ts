import type { AnalysisProgress } from '../../../common/records/analysis.ts'
import type { AgentRule, Atlas } from '../../../common/records/atlas.ts'
import type { DiffFile } from '../../../common/records/diff.ts'
import type { EffectOp } from '../../../common/records/findings.ts'
import type { CallPair, MapNode } from '../../../common/records/map.ts'
import type { Layer } from '../../../common/records/profile.ts'
import type { ReadFile } from '../../git/files/known-files.ts'
import type { Declared, FileList } from '../../packs/contract.ts'
import { functionsOf } from '../../packs/registry.ts'
import type { AnalysisConfig } from '../rules/config.ts'
import type { Findings } from './findings.ts'
import type { Edges } from './map.ts'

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
  /** The files of which `byFile` has every call; to others there may be more. */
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
  /** The files of the change that are read, in the diff's order. */
  readonly files: readonly ChangedFile[]
  /** Changed files that are listed and not read: binary ones, lock files, build output. */
  readonly unread: readonly DiffFile[]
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
  /** Notes that what is being found depends on a file's text, also when that was read before. */
  see(path: string): void
  /** The same for a file of the change, with what was done to it. */
  seeChange(path: string): void
  /** The text of any file of the worktree. */
  textOf(path: string): string
  report(progress: AnalysisProgress): void
  /** Stands for all that decides what is found: the change, its base, the atlas, the profile, and the code that reads them. */
  sign(): string
}

/** The change's side effects, in the order in which they were found. */
export const opsOf = (run: Pick<Run, 'reviewed'>): EffectOp[] => run.reviewed.flatMap(({ ops }) => ops)

/** Every function of a file, by the line that starts each. */
export const functionsAt = ({ known }: Pick<Run, 'known'>, path: string): Declared[] => known(path, functionsOf)

/** Of a file that holds nothing, or isn't there. */
export const isEmpty = (text: string): boolean => !text
