import type { AnalysisProgress } from '../../../common/records/analysis.ts'
import type { Atlas } from '../../../common/records/atlas.ts'
import type { WrittenAnalysis } from '../session/written-analysis.ts'

/** What the engine asks its worker thread for. */
export type Job = AnalyzeJob | ScanJob

export interface AnalyzeJob {
  kind: 'analyze'
  /** The worktree. */
  path: string
  base: string
  atlas: Atlas
}

export interface ScanJob {
  kind: 'scan'
  repo: string
}

export interface WorkerJob {
  id: number
  job: Job
}

/** Any number of reports of progress, then one result or error. */
export type WorkerReply = { id: number } & (
  | { progress: AnalysisProgress }
  | { result: WrittenAnalysis | Atlas }
  | { error: string }
)
