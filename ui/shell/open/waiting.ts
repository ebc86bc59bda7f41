import type { WorkItem } from '../../../common/records/work.ts'
import { marks } from '../../core/state/state.ts'

/** Somebody wants the person's review, and some files aren't viewed yet. */
export function reviewAsked({ id, review, pr, summary, changed }: WorkItem): boolean {
  if (!review && !(pr?.state === 'OPEN' && pr.reviewRequested)) return false
  const files = summary?.filesChanged ?? changed
  return files === 0 || Object.keys(marks.viewed[id] ?? {}).length < files
}

/** A question, a new answer or a review waits for the person. */
export function waitingForYou(change: WorkItem): boolean {
  return change.openAsks > 0 || change.newAnswers > 0 || reviewAsked(change)
}

/** Like `waitingForYou`, and also a risk to look at before merging. */
export function needsYou(change: WorkItem): boolean {
  return waitingForYou(change) || Boolean(change.risks?.must)
}
