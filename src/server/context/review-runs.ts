import type { ReviewEvent } from '../../../common/records/reviews.ts'
import { messageOf } from '../../base/message-of.ts'
import { sessionId } from '../../base/session-id.ts'
import { mainBranch } from '../../git/history/main-branch.ts'
import type { Waited } from '../../work/queue/analysis-queue.ts'
import { loadReviews, type ReviewCheckout, refreshReview, removeReview, startReview } from '../../work/review/review.ts'
import { isSameReview } from '../../work/review/review-ref.ts'
import type { Host, ReviewRun } from './host.ts'

type Needs = Pick<Host, 'ws' | 'pending' | 'reviewRuns' | 'reviewEvent'>

/** Checks out what a reference names and has it analysed. Never fails: the pages hear how it goes. */
export async function importReview(host: Needs, repo: string, ref: string): Promise<void> {
  const { ws, reviewRuns, reviewEvent } = host
  const run: ReviewRun = { stop: new AbortController(), startedAt: Date.now(), repo }
  const { signal } = run.stop
  reviewRuns.set(ref, run)
  try {
    const review = await startReview(repo, ref, (stage) => {
      if (!signal.aborted) reviewEvent({ state: 'progress', label: ref, stage })
    })
    run.path = review.path
    if (signal.aborted) return await undo(host, ref, run)

    ws.addRepo(review.repo)
    reviewEvent({ state: 'progress', label: ref, stage: 'analyzing' })
    const waited = await analyzeAnew(host, review.path, signal)
    if (waited === 'no changes' && !signal.aborted) {
      await undo(host, ref, run)
      await ws.whenChecked()
    }
    const late = `${review.label} is checked out, but analyzing it is taking too long.`
    const end = await endOf(host, ref, review, waited, { nothing: '', late })
    if (!signal.aborted) reviewEvent(end)
  } catch (error) {
    if (!signal.aborted) reviewEvent({ state: 'failed', label: ref, error: messageOf(error) })
  } finally {
    if (reviewRuns.get(ref) === run) reviewRuns.delete(ref)
  }
}

/** Ends an import under way, and what it made; false when there is none of this reference. */
export async function cancelReview(host: Needs, ref: string): Promise<boolean> {
  const { ws, pending, reviewRuns, reviewEvent } = host
  const run = reviewRuns.get(ref)
  if (!run || !pending.has(ref)) return false
  run.stop.abort()
  reviewRuns.delete(ref)
  reviewEvent({ state: 'failed', label: ref, error: 'Cancelled' })
  if (run.path) {
    await undo(host, ref, run).catch(() => {})
    void ws.tick()
  }
  return true
}

/** Brings a review checkout up to date and has it analysed again. Never fails: the pages hear how it goes. */
export async function updateReview(host: Needs, path: string, label: string): Promise<void> {
  const { reviewEvent } = host
  try {
    const review = await refreshReview(path, (stage) => reviewEvent({ state: 'progress', label, stage }))
    reviewEvent({ state: 'progress', label, stage: 'analyzing' })
    const waited = await analyzeAnew(host, path)
    const late = `Analyzing ${label} is taking too long.`
    reviewEvent(await endOf(host, label, review, waited, { nothing: ' any more', late }))
  } catch (error) {
    reviewEvent({ state: 'failed', label, error: messageOf(error) })
  }
}

/** Has a checkout looked at anew, and waits until it is analysed as it stands now. */
function analyzeAnew({ ws }: Needs, path: string, signal?: AbortSignal): Promise<Waited> {
  const id = sessionId(path)
  ws.lookAgain(id)
  return ws.whenAnalyzed(id, undefined, signal)
}

async function endOf(
  { ws }: Needs,
  label: string,
  review: ReviewCheckout,
  waited: Waited,
  words: { nothing: string; late: string },
): Promise<ReviewEvent> {
  const session = sessionId(review.path)
  if (waited === 'analyzed') return { state: 'ready', label, session }
  if (waited === 'failed') {
    const why = ws.get(session)?.analysisError
    return { state: 'failed', label, error: `${review.label} is checked out, but couldn't be analyzed: ${why}` }
  }
  if (waited !== 'no changes') return { state: 'failed', label, error: words.late }
  const base = review.baseRef ?? (await mainBranch(review.repo))
  const error = `Nothing to review: ${review.label} has no changes against ${base}${words.nothing}.`
  return { state: 'failed', label, error }
}

/** Removes the checkout that a run made. An older one has the reviewer's comments; another run may need it too. */
async function undo({ reviewRuns }: Needs, ref: string, run: ReviewRun): Promise<void> {
  const made = loadReviews().find(({ path, createdAt }) => path === run.path && createdAt >= run.startedAt)
  const isNeeded = [...reviewRuns].some(
    ([input, other]) => other !== run && other.repo === run.repo && isSameReview(input, ref),
  )
  if (made && !isNeeded) await removeReview(made.path)
}
