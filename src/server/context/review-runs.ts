import type { PendingReview, ReviewEvent } from '../../../common/records/reviews.ts'
import { changeIdOf } from '../../base/change-id.ts'
import { messageOf } from '../../base/message-of.ts'
import type { WaitResult } from '../../work/queue/analysis-queue.ts'
import {
  loadReviews,
  nothingToReview,
  type OnStage,
  type ReviewCheckout,
  refreshReview,
  removeReview,
  startReview,
} from '../../work/review/review.ts'
import { isSameReview } from '../../work/review/review-ref.ts'
import type { WorkTracker } from '../../work/work-tracker.ts'
import type { Send } from './events.ts'

/** Review checkouts in progress. Errors are sent to the pages instead of being thrown. */
export interface ReviewRuns {
  /** Checks out a branch or pull request and analyzes it. */
  importReview(repo: string, ref: string): Promise<void>
  isImporting(ref: string): boolean
  /** Cancels an import or update, and removes the checkout that it has created. Returns false if there is none. */
  cancelReview(label: string): Promise<boolean>
  /** Updates a review checkout and analyzes it again. */
  updateReview(review: Pick<ReviewCheckout, 'repo' | 'path' | 'label'>): Promise<void>
  /** Removes a review checkout, and cancels its updates. */
  removeReview(path: string): Promise<void>
  pendingReviews(): PendingReview[]
}

/** An import or update. */
interface Run {
  readonly stop: AbortController
  readonly startedAt: number
  readonly repo: string
  /** Set once the checkout exists. */
  path?: string
}

/** How the messages about imports and updates differ. */
interface Words {
  since: string
  late(label: string): string
}

export function createReviewRuns(tracker: WorkTracker, send: Send): ReviewRuns {
  /** By label. */
  const pending = new Map<string, PendingReview>()
  /** By label. */
  const runs = new Map<string, Run>()

  function tell(event: ReviewEvent): void {
    if (event.state === 'progress') pending.set(event.label, { label: event.label, stage: event.stage })
    else pending.delete(event.label)
    send('review', event)
  }

  /** Checks a checkout again and waits until its current state is analyzed. */
  function analyzeAnew(path: string, signal?: AbortSignal): Promise<WaitResult> {
    const id = changeIdOf(path)
    tracker.requestCheck(id)
    return tracker.whenAnalyzed(id, undefined, signal)
  }

  async function endOf(label: string, review: ReviewCheckout, waited: WaitResult, words: Words): Promise<ReviewEvent> {
    const changeId = changeIdOf(review.path)
    if (waited === 'analyzed') return { state: 'ready', label, session: changeId }
    if (waited === 'failed') {
      const why = tracker.get(changeId)?.analysisError
      return { state: 'failed', label, error: `${review.label} is checked out, but couldn't be analyzed: ${why}` }
    }
    if (waited !== 'no changes') return { state: 'failed', label, error: words.late(review.label) }
    return { state: 'failed', label, error: await nothingToReview(review, words.since) }
  }

  /**
   * Removes the checkout that an import created, unless another import needs it. Older checkouts stay, since they may
   * contain the user's comments.
   */
  async function undo(label: string, run: Run): Promise<void> {
    const made = loadReviews().find(({ path, createdAt }) => path === run.path && createdAt >= run.startedAt)
    const isNeeded = [...runs].some(
      ([name, other]) => other !== run && other.repo === run.repo && isSameReview(name, label),
    )
    if (made && !isNeeded) await removeReview(made.path)
  }

  /** Checks out a review, analyzes it and reports the progress. */
  async function follow(
    label: string,
    checkout: Pick<Run, 'repo' | 'path'>,
    checkOut: (onStage: OnStage) => Promise<ReviewCheckout>,
    words: Words,
  ): Promise<void> {
    const run: Run = { ...checkout, stop: new AbortController(), startedAt: Date.now() }
    const { signal } = run.stop
    runs.set(label, run)
    const report = (event: ReviewEvent) => signal.aborted || tell(event)
    try {
      const review = await checkOut((stage) => report({ state: 'progress', label, stage }))
      run.path = review.path
      if (signal.aborted) return await undo(label, run)

      report({ state: 'progress', label, stage: 'analyzing' })
      const waited = await analyzeAnew(review.path, signal)
      if (waited === 'no changes' && !signal.aborted) {
        await undo(label, run)
        await tracker.whenChecked()
      }
      report(await endOf(label, review, waited, words))
    } catch (error) {
      report({ state: 'failed', label, error: messageOf(error) })
    } finally {
      if (runs.get(label) === run) runs.delete(label)
    }
  }

  function cancel(label: string, run: Run): void {
    run.stop.abort()
    runs.delete(label)
    tell({ state: 'failed', label, error: 'Cancelled' })
  }

  return {
    importReview(repo, ref) {
      const checkOut = async (onStage: OnStage) => {
        const review = await startReview(repo, ref, onStage)
        tracker.addRepo(review.repo)
        return review
      }
      const late = (label: string) => `${label} is checked out, but analyzing it is taking too long.`
      return follow(ref, { repo }, checkOut, { since: '', late })
    },
    isImporting: (ref) => runs.has(ref),
    async cancelReview(label) {
      const run = runs.get(label)
      if (!run) return false
      cancel(label, run)
      if (run.path) {
        await undo(label, run).catch(() => {})
        void tracker.tick()
      }
      return true
    },
    updateReview({ repo, path, label }) {
      const late = () => `Analyzing ${label} is taking too long.`
      return follow(label, { repo, path }, (onStage) => refreshReview(path, onStage), { since: ' any more', late })
    },
    async removeReview(path) {
      for (const [label, run] of runs) if (run.path === path) cancel(label, run)
      await removeReview(path)
    },
    pendingReviews: () => [...pending.values()],
  }
}
