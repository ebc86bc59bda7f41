import type { AgentRunEvent } from './agent-events.ts'
import type { AnalysisProgress } from './analysis.ts'
import type { ReviewEvent } from './reviews.ts'
import type { ChangesReply, WorkItem } from './work.ts'

/** `session` is the change id. */
export interface ChangeRef {
  session: string
}

/** A new analysis of a change is available. */
export interface AnalysisEvent extends ChangeRef {
  version: number
  /** "new work detected" for the first analysis, else "<n> files changed". */
  reason: string
}

/** An analysis and its retry have failed. */
export interface AnalysisErrorEvent extends ChangeRef {
  error: string
}

/** The progress of a change's first analysis. */
export type ProgressEvent = ChangeRef & AnalysisProgress

/** A repository's atlas has changed, or the repository was added or removed. */
export interface AtlasEvent {
  /** The repository's folder. */
  repo: string
  removed?: true
}

/**
 * Marks that the user has set on one page, for the other pages: the changed entries of `dismissed` and `viewed`, and
 * the whole archive list.
 */
export interface MarksEvent extends Partial<Pick<ChangesReply, 'archived' | 'dismissed' | 'viewed'>> {
  /** The id that the page has chosen for itself. */
  page?: string
}

/** The events of the stream `/api/events` with their data. */
export interface EngineEvents {
  /** The whole list of changes, newest first. */
  sessions: WorkItem[]
  analysis: AnalysisEvent
  'analysis-error': AnalysisErrorEvent
  progress: ProgressEvent
  atlas: AtlasEvent
  review: ReviewEvent
  /** The user is no longer signed in. */
  account: Record<string, never>
  marks: MarksEvent
  comments: ChangeRef
  agent: AgentRunEvent
  story: ChangeRef
  risks: ChangeRef
  impacts: ChangeRef
}
