import { basename } from 'node:path'
import type { Analysis, AnalysisProgress } from '../../../common/records/analysis.ts'
import type { ReviewInfo } from '../../../common/records/reviews.ts'
import type { PendingEdits } from '../../../common/records/work.ts'
import { readAnalysis, type WrittenAnalysis } from './written-analysis.ts'

/** What the check sees of a worktree, and keeps in step with it. */
interface SeenWork {
  /** "(detached)" without one; a review's label for a review checkout. */
  branch: string
  onMain: boolean
  /** What the change is compared with: a commit id, or "HEAD". */
  base: string
  stackedOn?: string
  target: string
  basePicked: boolean
  changed: number
  ahead: number
  behind: number
  /** There is work in it: uncommitted changes or commits ahead. */
  active: boolean
  head: string
  touchedAt?: number
  subject?: string
  workKey: string
  agent: string | null
  review?: ReviewInfo
  /** Since when it is active. */
  startedAt: number
  /** Moves with every edit and commit, and with every request for another look. Only the check sets it. */
  fingerprint?: string
  /** How many such requests there were: `Workspace.lookAgain` counts them. */
  checkRequests: number
  /** Each changed file's line counts when the fingerprint was taken. */
  stat?: Map<string, string>
  /** What `stat` was read for: while it stays, so do the counts. */
  statKey?: string
  /** The last full look at it: how git's own files stood, when it began, and the requests until then. */
  checked?: { sig: string; at: number; lookRequests: number }
  /** Edits that the next analysis brings in: the queue tells how far it is with them. */
  pending?: PendingEdits
}

/** What the queue knows of the analyses of a change. */
interface Analyses {
  /** One more for each that lands. */
  version: number
  /** `stat` and the time when the latest analysis started. */
  analyzedStat?: Map<string, string>
  analyzedAt?: number
  /** The earliest start of its next analysis. */
  notBefore?: number
  /** Only while a first analysis runs. */
  progress?: AnalysisProgress
  /** The latest analysis as pages get it, and the record in it. Whether there is one is told by `version`. */
  written?: WrittenAnalysis
  readonly analysis?: Analysis
  /** Names the change that it is of: the next one in the same folder has another name. */
  changeName?: string
  analysisError?: string
  /** Failed analyses in a row. */
  failures: number
  /** When the latest analysis landed. */
  lastChange?: number
}

/**
 * The engine's state of one worktree: changed on the event loop only, and never sent whole.
 * The page gets a `WorkItem` made from it.
 */
export interface WorktreeSession extends SeenWork, Analyses {
  id: string
  /** The repository's main checkout, and its folder name. */
  repo: string
  repoName: string
  /** As git lists it. */
  path: string
}

/** The session of a change that has been analysed. */
export type AnalyzedSession = WorktreeSession & Required<Pick<WorktreeSession, 'analysis' | 'changeName' | 'written'>>

export const isAnalyzed = (change: WorktreeSession): change is AnalyzedSession => change.version > 0

export function newSession(id: string, repo: string, path: string): WorktreeSession {
  return {
    id,
    repo,
    repoName: basename(repo),
    path,
    branch: '',
    onMain: false,
    version: 0,
    base: 'HEAD',
    target: '',
    basePicked: false,
    changed: 0,
    ahead: 0,
    behind: 0,
    active: false,
    head: '',
    workKey: '',
    agent: null,
    startedAt: 0,
    checkRequests: 0,
    failures: 0,
    get analysis() {
      return this.written && readAnalysis(this.written)
    },
  }
}

/**
 * Since when what is said of a worktree can be about the work in it now; undefined once that was read, for then all that is
 * about another change was put aside.
 */
export function workSince({ active, startedAt, lastChange = 0 }: WorktreeSession): string | undefined {
  if (active && lastChange >= startedAt) return undefined
  return new Date(active ? startedAt : startedAt > 0 ? Date.now() : performance.timeOrigin).toISOString()
}
