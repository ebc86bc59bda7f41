import { textOrNone, trimmed } from '../../../common/json-values.ts'
import type { ReviewInfo } from '../../../common/records/reviews.ts'
import { Refused } from '../../base/refused.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import { repoForUrl } from '../../work/review/review.ts'
import { prNumber } from '../../work/review/review-ref.ts'
import { type ChangeRoutes, DONE, type Routes } from '../requests/route.ts'

/** The HTTP status for work that continues after the reply. */
const ACCEPTED = 202

/** Reviews of a colleague's branch or pull request. */
export const reviewRoutes = {
  async 'POST /api/review'({ engine, response, body }) {
    const { tracker, usage } = engine
    const ref = trimmed(body.ref)
    if (!ref) throw new Refused('Give a branch name, PR number or PR URL.')
    const named = await repoForUrl(tracker.repos, ref)
    if (named.slug && !named.repo) {
      throw new Refused(`That PR is in ${named.slug}, which Quillo isn't watching. Add it as a project first.`)
    }
    const repo = named.repo ?? textOrNone(body.repo) ?? tracker.repos[0]
    if (!repo || !tracker.repos.includes(repo)) throw new Refused('Unknown repository.')
    if (engine.reviews.isImporting(ref)) throw new Refused(`Already importing ${ref}.`, 409)
    usage.capture('review started', { kind: prNumber(ref) === undefined ? 'branch' : 'pr' })
    void engine.reviews.importReview(repo, ref)
    response.statusCode = ACCEPTED
    return DONE
  },

  async 'POST /api/review/cancel'({ engine, body }) {
    const ref = trimmed(body.ref)
    if (!(await engine.reviews.cancelReview(ref))) throw new Refused(`No review of ${ref || 'that'} in progress.`, 404)
    return DONE
  },
} satisfies Routes

/** Updates or removes a review checkout. */
export const reviewCheckoutRoutes = {
  'POST /api/review/refresh'({ engine, response, change }) {
    void engine.reviews.updateReview({ repo: change.repo, path: change.path, label: reviewOf(change).label })
    response.statusCode = ACCEPTED
    return DONE
  },

  async 'POST /api/review/remove'({ engine, change }) {
    reviewOf(change)
    await engine.reviews.removeReview(change.path)
    await engine.tracker.whenChecked()
    return DONE
  },
} satisfies ChangeRoutes

function reviewOf({ review }: WorktreeSession): ReviewInfo {
  if (!review) throw new Refused('Not a review.')
  return review
}
