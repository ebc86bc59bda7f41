import type { EventEmitter } from 'node:events'
import type { Atlas } from '../../common/records/atlas.ts'
import type { WorkspaceEvents } from './workspace-events.ts'
import type { WorktreeSession } from './worktree-session.ts'

/** What the queue needs of the work tracker. */
export interface AnalysisHost {
  readonly sessions: ReadonlyMap<string, WorktreeSession>
  emit: EventEmitter<WorkspaceEvents>['emit']
  /** One look at every worktree; may return at once when one is under way. */
  check(): Promise<void>
  /** Another change is being looked at. */
  focusMoved(): void
}

export interface QueueOptions {
  /** Off: nothing is put off while the machine is busy. */
  persist?: boolean
  loadPerProcessor?: () => number
}

/** How a wait for the first analysis of a change ended. */
export type Waited = 'analyzed' | 'no changes' | 'cancelled' | 'timed out'

/** Decides which change is analysed next and when, and keeps one atlas for each repository. */
export class AnalysisQueue {
  /** The latest scan of each repository. */
  readonly atlases = new Map<string, Atlas>()
  /** Work that somebody waits for: looked at in each check, and analysed before everything else. */
  readonly urgent = new Set<string>()
  /** Work whose agent has just finished a step. */
  readonly stepDone = new Set<string>()
  /** The change being looked at. */
  focused: string | null = null

  constructor(_host: AnalysisHost, _options: QueueOptions = {}) {}

  enqueue(_session: WorktreeSession): void {}

  has(_id: string): boolean {
    return false
  }

  focus(_id: string): void {}

  /** Resolves once no analysis runs and none could start now. */
  async idle(): Promise<void> {}

  /** Puts a change before all others and waits for its analysis; an earlier one counts. */
  async whenAnalyzed(_id: string, _timeoutMs = 120_000, _signal?: AbortSignal): Promise<Waited> {
    return 'timed out'
  }

  /** Forgets that a change's analysis failed, and queues it again. */
  retryAnalysis(_session: WorktreeSession): void {}

  /** What there is to know of a repository at its HEAD. */
  async atlasFor(_repo: string): Promise<Atlas> {
    throw new Error('not yet')
  }

  /** Discards what was read under a repository's previous configuration. */
  forgetConfig(_repo: string): void {}

  /** Forgets the atlas of a repository that is no longer watched. */
  drop(_repo: string): void {}

  stop(): void {}
}
