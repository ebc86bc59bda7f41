import type { PendingReview, ReviewEvent } from '../../../common/records/reviews.ts'
import { changeIdOf } from '../../base/change-id.ts'
import { messageOf } from '../../base/message-of.ts'
import type { WaitResult } from '../../work/queue/analysis-queue.ts'
import {
  loadReviews,
  nothingToReview,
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
  /** Cancels an import and removes its checkout. Returns false if there is no such import. */
  cancelReview(ref: string): Promise<boolean>
  /** Updates a review checkout and analyzes it again. */
  updateReview(path: string, label: string): Promise<void>
  pendingReviews(): PendingReview[]
}

interface Import {
  readonly stop: AbortController
  readonly startedAt: number
  readonly repo: string
  /** Set once the checkout exists. */
  path?: string
}

export function createReviewRuns(tracker: WorkTracker, send: Send): ReviewRuns {
  /** By label. */
  const pending = new Map<string, PendingReview>()
  /** By the reference that the user entered. */
  const imports = new Map<string, Import>()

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

  async function endOf(
    label: string,
    review: ReviewCheckout,
    waited: WaitResult,
    words: { nothing: string; late: string },
  ): Promise<ReviewEvent> {
    const changeId = changeIdOf(review.path)
    if (waited === 'analyzed') return { state: 'ready', label, session: changeId }
    if (waited === 'failed') {
      const why = tracker.get(changeId)?.analysisError
      return { state: 'failed', label, error: `${review.label} is checked out, but couldn't be analyzed: ${why}` }
    }
    if (waited !== 'no changes') return { state: 'failed', label, error: words.late }
    return { state: 'failed', label, error: await nothingToReview(review, words.nothing) }
  }

  /**
   * Removes the checkout that an import created, unless another import needs it. Older checkouts stay, since they may
   * contain the user's comments.
   */
  async function undo(ref: string, run: Import): Promise<void> {
    const made = loadReviews().find(({ path, createdAt }) => path === run.path && createdAt >= run.startedAt)
    const isNeeded = [...imports].some(
      ([input, other]) => other !== run && other.repo === run.repo && isSameReview(input, ref),
    )
    if (made && !isNeeded) await removeReview(made.path)
  }

  return {
    async importReview(repo, ref) {
      const run: Import = { stop: new AbortController(), startedAt: Date.now(), repo }
      const { signal } = run.stop
      imports.set(ref, run)
      try {
        const review = await startReview(repo, ref, (stage) => {
          if (!signal.aborted) tell({ state: 'progress', label: ref, stage })
        })
        run.path = review.path
        if (signal.aborted) return await undo(ref, run)

        tracker.addRepo(review.repo)
        tell({ state: 'progress', label: ref, stage: 'analyzing' })
        const waited = await analyzeAnew(review.path, signal)
        if (waited === 'no changes' && !signal.aborted) {
          await undo(ref, run)
          await tracker.whenChecked()
        }
        const late = `${review.label} is checked out, but analyzing it is taking too long.`
        const end = await endOf(ref, review, waited, { nothing: '', late })
        if (!signal.aborted) tell(end)
      } catch (error) {
        if (!signal.aborted) tell({ state: 'failed', label: ref, error: messageOf(error) })
      } finally {
        if (imports.get(ref) === run) imports.delete(ref)
      }
    },
    isImporting: (ref) => pending.has(ref) || imports.has(ref),
    async cancelReview(ref) {
      const run = imports.get(ref)
      if (!run || !pending.has(ref)) return false
      run.stop.abort()
      imports.delete(ref)
      tell({ state: 'failed', label: ref, error: 'Cancelled' })
      if (run.path) {
        await undo(ref, run).catch(() => {})
        void tracker.tick()
      }
      return true
    },
    async updateReview(path, label) {
      try {
        const review = await refreshReview(path, (stage) => tell({ state: 'progress', label, stage }))
        tell({ state: 'progress', label, stage: 'analyzing' })
        const waited = await analyzeAnew(path)
        const late = `Analyzing ${label} is taking too long.`
        tell(await endOf(label, review, waited, { nothing: ' any more', late }))
      } catch (error) {
        tell({ state: 'failed', label, error: messageOf(error) })
      }
    },
    pendingReviews: () => [...pending.values()],
  }
}
