import type {
  AnalysisErrorEvent,
  AnalysisEvent,
  AtlasEvent,
  ProgressEvent,
} from '../../../common/records/engine-events.ts'
import type { WorktreeSession } from './worktree-session.ts'

export interface TrackerEvents {
  log: [text: string]
  /** The list of changes has changed. */
  sessions: []
  'new-session': [WorktreeSession]
  analysis: [AnalysisEvent]
  'analysis-error': [AnalysisErrorEvent]
  progress: [ProgressEvent]
  atlas: [AtlasEvent]
}
