import type { WorkItem } from '../../../common/records/work.ts'
import { askingAgent } from '../../core/change/changes.ts'
import { marks } from '../../core/state/state.ts'

/** Whether the user is asked for a review and hasn't viewed all files. */
export function reviewAsked({ id, review, pr, summary, changed }: WorkItem): boolean {
  if (!review && !(pr?.state === 'OPEN' && pr.reviewRequested)) return false
  const files = summary?.filesChanged ?? changed
  return files === 0 || Object.keys(marks.viewed[id] ?? {}).length < files
}

/** Whether an agent that asks the user, a new answer or a review is waiting for them. */
export function waitingForYou(change: WorkItem): boolean {
  return change.openAsks > 0 || askingAgent(change) !== undefined || change.newAnswers > 0 || reviewAsked(change)
}

/** Like `waitingForYou`, but also true for risks that must be fixed before merging. */
export function needsYou(change: WorkItem): boolean {
  return waitingForYou(change) || Boolean(change.risks?.must)
}
