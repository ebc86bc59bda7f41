import type { ServerResponse } from 'node:http'
import { textOrNone, trimmed } from '../../../common/json-values.ts'
import { removeReview, repoForUrl } from '../../work/review/review.ts'
import { prNumber } from '../../work/review/review-ref.ts'
import type { EngineContext } from '../context/context.ts'
import { body, json } from '../requests/http.ts'
import { type ChangeRouteGroup, NEXT, type RouteGroup } from '../requests/route.ts'

/** Reviews of a colleague's branch or pull request: `/api/review` and `/api/review/cancel`. */
export const reviewRoutes: RouteGroup = async ({ context, request, response, url }) => {
  if (request.method !== 'POST') return NEXT
  switch (url.pathname) {
    case '/api/review': {
      const { ref, repo } = await body(request)
      return start(context, response, trimmed(ref), textOrNone(repo))
    }
    case '/api/review/cancel': {
      const ref = trimmed((await body(request)).ref)
      if (await context.cancelReview(ref)) return json(response, { ok: true })
      return json(response, { error: `No review of ${ref || 'that'} in progress.` }, 404)
    }
    default:
      return NEXT
  }
}

/** Updates or removes a review checkout: `/api/review/refresh` and `/api/review/remove`. */
export const reviewCheckoutRoutes: ChangeRouteGroup = async ({ context, request, response, url, change }) => {
  const { pathname } = url
  if (request.method !== 'POST' || !['/api/review/refresh', '/api/review/remove'].includes(pathname)) return NEXT
  if (!change.review) return json(response, { error: 'Not a review.' }, 400)
  if (pathname === '/api/review/refresh') {
    void context.updateReview(change.path, change.review.label)
    return json(response, { ok: true }, 202)
  }
  await removeReview(change.path)
  await context.tracker.whenChecked()
  json(response, { ok: true })
}

async function start(context: EngineContext, response: ServerResponse, ref: string, chosen?: string): Promise<void> {
  const { tracker, usage } = context
  const refuse = (error: string, status = 400) => json(response, { error }, status)
  if (!ref) return refuse('Give a branch name, PR number or PR URL.')
  const named = await repoForUrl(tracker.repos, ref)
  if (named.slug && !named.repo) {
    return refuse(`That PR is in ${named.slug}, which Quillo isn't watching. Add it as a project first.`)
  }
  const repo = named.repo ?? chosen ?? tracker.repos[0]
  if (!repo || !tracker.repos.includes(repo)) return refuse('Unknown repository.')
  if (context.isImporting(ref)) return refuse(`Already importing ${ref}.`, 409)
  usage.capture('review started', { kind: prNumber(ref) === undefined ? 'branch' : 'pr' })
  void context.importReview(repo, ref)
  json(response, { ok: true }, 202)
}
