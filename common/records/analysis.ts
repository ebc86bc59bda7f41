import type { DiffFile, DiffHunk } from './diff.ts'
import type { EffectOp, EntryPoint, ImpactedFile, PatternFinding, ServiceCall } from './findings.ts'
import type { MapEdge, MapNode } from './map.ts'
import type { Layer } from './profile.ts'

/** The analysis of a change: a worktree compared with its base. */
export interface Analysis {
  /** The worktree's folder name; `repoPath` is the full path. */
  repo: string
  repoPath: string
  /** The branch or commit that the worktree is compared with. */
  base: string
  head: 'working tree'
  /** ISO 8601. */
  generatedAt: string
  summary: AnalysisSummary
  /** Entry points are in the order of `storyline.entries`. */
  nodes: MapNode[]
  edges: MapEdge[]
  ops: EffectOp[]
  viaServices: ServiceCall[]
  entries: EntryPoint[]
  patterns: PatternFinding[]
  /** Files that may break come first. */
  impacted: ImpactedFile[]
  files: AnalysisFile[]
  /** The number of new files in folders with the output of builds, by folder. They aren't in `files`. */
  unlisted?: Record<string, number>
  /** The shell command that starts the user's agent with the waiting comments. */
  agentCommand: string | null
  storyline: Storyline
  /** The number of the analysis. Only set in the engine's replies. */
  version?: number
}

export interface AnalysisSummary {
  filesChanged: number
  linesAdded: number
  linesRemoved: number
  entryPoints: number
  /** GraphQL and RPC mutations among the entry points. */
  mutations: number
  /** Effects that change something: rows, schemas, files, cache entries, events. */
  writes: number
  /** Tables with changed rows or schema. */
  tablesWritten: number
  /** Calls to other services. */
  external: number
  /** Pattern findings with the verdicts "new", "violates", "check" and "rare". */
  newPatterns: number
  violations: number
  toCheck: number
  rarePatterns: number
  /** Unchanged services that the change calls, and the writes found in them. */
  viaServices: number
  indirectWrites: number
  impacted: number
  tests: number
}

export interface AnalysisFile {
  path: string
  /** Only on renamed files. */
  oldPath?: string
  status: DiffFile['status']
  layer: Layer
  added: number
  removed: number
  cut?: DiffFile['cut']
  binary?: DiffFile['binary']
  /** The file is only listed, and not read as code: a binary file, a lock file, an image or the output of a build. */
  unread?: true
  executable?: DiffFile['executable']
  link?: DiffFile['link']
  hunks: DiffHunk[]
}

/** The best order for reading a change, and the importance of its files. */
export interface Storyline {
  /** Keys of all entry points, the most important first. */
  entries: string[]
  /** By path, for every changed file. "plumbing" is wiring, generated code and configuration. */
  tiers: Record<string, 'test' | 'plumbing' | 'core' | 'supporting'>
}

export interface AnalysisProgress {
  /** 0: reading changed files, 1: finding side effects, 2: following imports, 3: checking patterns. */
  step: 0 | 1 | 2 | 3
  /** Files or checks of this step; `done` starts at 1. */
  done: number
  total: number
}

/** Where a name is defined, or the external module that it comes from. */
export type DefinitionHit =
  | {
      file: string
      /** 1 if only the file is known. */
      line: number
      /** The name or module that was looked up. */
      name: string
      /** Other possible definitions, best first. Only set if the name had to be searched for. */
      others?: { file: string; line: number }[]
    }
  | { external: string; name: string }
