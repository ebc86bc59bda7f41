import type { StoryWaiting } from '../../common/records/ai.ts'
import type { Comment } from '../../common/records/comments.ts'
import type { AnalysisEvent } from '../../common/records/engine-events.ts'
import type { RiskCounts, RiskMarks, RiskSet } from '../../common/records/risks.ts'
import type { Workspace } from '../work/workspace.ts'

/** The engine's part that has stories, walkthroughs and risks written. */
export interface AiTexts {
  /** The last risks written for each change. */
  lastRisks: Map<string, RiskSet>
  /** A change's open risks in numbers, as a member of its work item; `marks` are those of all changes. */
  riskCounts(id: string, comments: readonly Comment[], marks: Record<string, RiskMarks>): { risks?: RiskCounts }
  /** Changes whose story waits for its time, and those whose story is being written. */
  storyTimers: Map<string, StoryWaiting>
  storyRunning: Set<string>
  /** When an agent last finished a step on each change, in milliseconds. */
  lastStop: Map<string, number>
  /** Has a change's story written when its time has come, but not before `delayMs` have passed. */
  queueStory(id: string, options?: { summarize?: boolean; delayMs?: number }): void
  /** Tells the pages of a new analysis, and has its story written when the change is quiet. */
  onAnalysis(event: AnalysisEvent): void
}

export interface AiTextsNeeds {
  ws: Workspace
  send(name: 'analysis', data: AnalysisEvent): void
}

export function createAiTexts({ ws, send }: AiTextsNeeds): AiTexts {
  return {
    lastRisks: new Map(),
    riskCounts: () => ({}),
    storyTimers: new Map(),
    storyRunning: new Set(),
    lastStop: new Map(),
    queueStory() {},
    onAnalysis(event) {
      send('analysis', event)
      const session = ws.get(event.session)
      if (session) console.log(`[quillmap] ${session.repoName}@${session.branch} v${event.version}: ${event.reason}`)
    },
  }
}
