import type {
  AnalysisErrorEvent,
  AnalysisEvent,
  AtlasEvent,
  ProgressEvent,
} from '../../../common/records/engine-events.ts'
import type { WorktreeSession } from './worktree-session.ts'

/** What the work tracker tells, with what each event carries. */
export interface TrackerEvents {
  log: [text: string]
  /** The list of changes is another one now. */
  sessions: []
  'new-session': [WorktreeSession]
  analysis: [AnalysisEvent]
  'analysis-error': [AnalysisErrorEvent]
  progress: [ProgressEvent]
  atlas: [AtlasEvent]
}
