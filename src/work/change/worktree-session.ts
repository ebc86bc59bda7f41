import { basename } from 'node:path'
import type { Analysis, AnalysisProgress } from '../../../common/records/analysis.ts'
import type { ReviewInfo } from '../../../common/records/reviews.ts'
import type { PendingEdits } from '../../../common/records/work.ts'
import type { KnownStatus } from '../../git/files/index-listing.ts'
import { readAnalysis, type WrittenAnalysis } from './written-analysis.ts'

/** The state of a worktree, updated by the check. */
interface SeenWork {
  /** "(detached)" without a branch; the review's label in a review checkout. */
  branch: string
  onMain: boolean
  /** The base of the change: a commit id, or "HEAD". */
  base: string
  stackedOn?: string
  target: string
  basePicked: boolean
  changed: number
  ahead: number
  behind: number
  /** Whether there are uncommitted edits or commits ahead. */
  active: boolean
  /** Whether its edits are in a fresh stash. Until they are back, the last analysis stays. */
  isStashed?: boolean
  head: string
  /** The time of its latest commit or edit, and of its latest commit. */
  touchedAt?: number
  committedAt?: number
  /** The subjects of its commits, the earliest first. */
  subjects?: readonly string[]
  workKey: string
  agent: string | null
  review?: ReviewInfo
  /** When `active` last became true in this engine, in milliseconds. */
  startedAt: number
  /** The same, but before a restart of the engine if the change is older. The list is sorted by it. */
  begunAt: number
  /** When `active` last became false, in milliseconds. */
  endedAt?: number
  /** When the worktree last went to other work on another branch, in milliseconds. */
  switchedAt?: number
  /** Changes with every edit, commit and requested check. If undefined, the next check starts an analysis. */
  fingerprint?: string
  /** The latest one. An analysis that starts right after the check uses it. */
  status?: KnownStatus
  /** The number of requested checks; see `WorkTracker.requestCheck`. */
  checkRequests: number
  /** The line counts of each changed file, by path. Undefined before the first analysis. */
  stat?: Map<string, string>
  /** Identifies the state for which `stat` was read. The counts are valid while it stays the same. */
  statKey?: string
  /**
   * The last complete check: the watcher's signature and the time when it started, and `checkRequests` at that time.
   */
  checked?: { sig: string; at: number; checkRequests: number }
  /** Edits that aren't analyzed yet. The queue updates their state. */
  pending?: PendingEdits
}

/** The analyses of a change, updated by the queue. */
interface Analyses {
  /** Incremented by each finished analysis; 0 before the first one. */
  version: number
  /** `stat` and the time when the latest analysis started. */
  analyzedStat?: Map<string, string>
  analyzedAt?: number
  /** When the next analysis may start, in milliseconds. */
  notBefore?: number
  /** Set only during a first analysis. */
  progress?: AnalysisProgress
  /** The latest analysis: serialized for pages, and parsed. To test whether there is one, use `version`. */
  written?: WrittenAnalysis
  readonly analysis?: Analysis
  /** Distinguishes successive changes in the same worktree. */
  changeName?: string
  analysisError?: string
  /** The number of consecutive failures. */
  failures: number
  /** When the latest analysis finished, and when it had started, in milliseconds. */
  lastChange?: number
  readAt?: number
}

/**
 * A change, as the engine stores it. Modified only on the main thread, and never sent as a whole: pages get a
 * `ChangeInfo`.
 */
export interface WorktreeSession extends SeenWork, Analyses {
  id: string
  /** The path of the main checkout, and its folder name. */
  repo: string
  repoName: string
  /** As listed by git. */
  path: string
}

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
    begunAt: 0,
    checkRequests: 0,
    failures: 0,
    get analysis() {
      return this.written && readAnalysis(this.written)
    },
  }
}

type WorkTimes = Pick<
  WorktreeSession,
  'active' | 'startedAt' | 'endedAt' | 'switchedAt' | 'readAt' | 'analyzedAt' | 'analysisError'
>

/**
 * Returns the time from which comments can belong to the current work (ISO 8601). Undefined after the first analysis of
 * a change, because the comments of other changes have then been moved away.
 */
export function workSince(work: WorkTimes): string | undefined {
  const { active, endedAt = performance.timeOrigin, readAt = 0, analyzedAt = 0, analysisError } = work
  if (!active) return new Date(endedAt).toISOString()
  // Without this, a change that can't be analyzed would never get its comments.
  const began = Math.max(work.startedAt, work.switchedAt ?? 0)
  const hasFailed = analysisError !== undefined && analyzedAt >= began
  // A time in the future means that the clock was set back.
  const isUnknown = began > Date.now()
  // An analysis that started before may have read the previous work.
  return readAt >= began || hasFailed || isUnknown ? undefined : new Date(began).toISOString()
}
