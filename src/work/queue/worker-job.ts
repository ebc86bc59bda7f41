import type { AnalysisProgress } from '../../../common/records/analysis.ts'
import type { Atlas } from '../../../common/records/atlas.ts'
import type { KnownStatus } from '../../git/files/index-listing.ts'
import type { WrittenAnalysis } from '../change/written-analysis.ts'

export type Job = AnalyzeJob | ScanJob

export interface AnalyzeJob {
  kind: 'analyze'
  /** The path of the worktree. */
  path: string
  base: string
  status?: KnownStatus
  atlas: Atlas
  reportsProgress: boolean
}

export interface ScanJob {
  kind: 'scan'
  repo: string
}

/** Applies to all jobs of a thread. */
export interface WorkerOptions {
  /** Whether to use stored analyses, and to store new ones. */
  persist: boolean
}

/** Worktrees whose changes are shown by pages, so the user will wait for their next analysis. */
export interface OpenWorktrees {
  open: readonly string[]
}

export interface WorkerJob extends OpenWorktrees {
  id: number
  job: Job
  /** The thread's share of the memory for caches, in characters. */
  cacheLimit: number
}

/** Replies to a job: any number of progress reports, then a result or an error with the size of the thread's caches. */
export type WorkerReply = { id: number } & (
  | { progress: AnalysisProgress }
  | { result: WrittenAnalysis | Atlas; cached: number }
  | { error: string; cached: number }
)
