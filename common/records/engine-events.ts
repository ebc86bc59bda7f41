import type { AgentRunEvent } from './agent-events.ts'
import type { AnalysisProgress } from './analysis.ts'
import type { ReviewEvent } from './reviews.ts'
import type { ChangesReply, WorkItem } from './work.ts'

/** The change an event is about. */
export interface ChangeRef {
  session: string
}

/** A change got a new analysis. */
export interface AnalysisEvent extends ChangeRef {
  version: number
  /** "new work detected" for the first one, else "<n> files changed". */
  reason: string
}

/** An analysis failed, and so did the second try. */
export interface AnalysisErrorEvent extends ChangeRef {
  error: string
}

/** How the first analysis of a change goes on. */
export type ProgressEvent = ChangeRef & AnalysisProgress

/** A repository's atlas changed, or it is watched from now on. */
export interface AtlasEvent {
  /** The repository's folder. */
  repo: string
}

/** What the person marked on one page, for all others: the entries that changed, whole, and all of the archive. */
export interface MarksEvent extends Partial<Pick<ChangesReply, 'archived' | 'dismissed' | 'viewed'>> {
  /** The page that they were marked on, by the id it gave itself. */
  page?: string
}

/** Every event of the stream `/api/events`, with its data. */
export interface EngineEvents {
  /** The whole list, newest work first. */
  sessions: WorkItem[]
  analysis: AnalysisEvent
  'analysis-error': AnalysisErrorEvent
  progress: ProgressEvent
  atlas: AtlasEvent
  review: ReviewEvent
  /** The person was found signed out. */
  account: Record<string, never>
  marks: MarksEvent
  comments: ChangeRef
  agent: AgentRunEvent
  story: ChangeRef
  risks: ChangeRef
  impacts: ChangeRef
}
