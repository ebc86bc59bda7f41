import type { DiffFile, DiffHunk } from './diff.ts'
import type { EffectOp, EntryPoint, ImpactedFile, PatternFinding, ServiceCall } from './findings.ts'
import type { MapEdge, MapNode } from './map.ts'
import type { Layer } from './profile.ts'

/** The review model of one change: a worktree compared with its base. */
export interface Analysis {
  /** The worktree's folder name; `repoPath` is the folder. */
  repo: string
  repoPath: string
  /** The branch or commit it was compared with. */
  base: string
  head: 'working tree'
  /** In ISO 8601. */
  generatedAt: string
  summary: AnalysisSummary
  /** Entry points stand in story order among the others. */
  nodes: MapNode[]
  edges: MapEdge[]
  ops: EffectOp[]
  viaServices: ServiceCall[]
  entries: EntryPoint[]
  patterns: PatternFinding[]
  /** Those that may break first. */
  impacted: ImpactedFile[]
  files: AnalysisFile[]
  /** The shell command that has the person's agent work on the waiting comments. */
  agentCommand: string | null
  storyline: Storyline
  /** The change's analysis version; only on what the engine serves. */
  version?: number
}

/** Counts of one change. */
export interface AnalysisSummary {
  filesChanged: number
  linesAdded: number
  linesRemoved: number
  entryPoints: number
  /** GraphQL and RPC mutations among the entry points. */
  mutations: number
  /** Effects that leave something changed: rows, schemas, files, cache entries, events. */
  writes: number
  /** Tables whose rows or schema are written. */
  tablesWritten: number
  /** Other services called. */
  external: number
  /** Pattern findings by verdict: new, violates, check and rare. */
  newPatterns: number
  violations: number
  toCheck: number
  rarePatterns: number
  /** Unchanged services called, and the writes found in them. */
  viaServices: number
  indirectWrites: number
  /** Entries of `impacted`. */
  impacted: number
  /** Changed test files. */
  tests: number
}

export interface AnalysisFile {
  path: string
  /** On renamed files only. */
  oldPath?: string
  status: DiffFile['status']
  layer: Layer
  added: number
  removed: number
  cut?: DiffFile['cut']
  binary?: DiffFile['binary']
  hunks: DiffHunk[]
}

/** In which order the change reads best, and which files matter most. */
export interface Storyline {
  /** Keys of all entry points, the weightiest first. */
  entries: string[]
  /** By path, for every changed file. "plumbing" is wiring, generated code and configuration. */
  tiers: Record<string, 'test' | 'plumbing' | 'core' | 'supporting'>
}

/** How far a running analysis is. */
export interface AnalysisProgress {
  /** 0 reads the changed files, 1 looks for side effects, 2 follows imports, 3 checks patterns. */
  step: 0 | 1 | 2 | 3
  /** Of this step's files or checks; `done` counts from 1. */
  done: number
  total: number
}

/** Where a name is defined, or the module outside the worktree that it comes from. */
export type DefinitionHit =
  | {
      file: string
      /** 1 when only the file is known. */
      line: number
      /** The name or module asked for. */
      name: string
      /** Further places that may be meant, best first; only when the name had to be searched for. */
      others?: { file: string; line: number }[]
    }
  | { external: string; name: string }
