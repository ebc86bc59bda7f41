import { asText } from '../../../common/json-values.ts'
import type { ShareLink } from '../../../common/records/shares.ts'
import { cleanShare } from '../../account/clean-share.ts'
import { cleanFeedback } from '../../account/feedback.ts'
import {
  findShare,
  forgetShare,
  loadShares,
  rememberShare,
  sealShare,
  shareUrl,
  validWalkKey,
} from '../../account/share.ts'
import { AccountError } from '../../account/sign-in/account-error.ts'
import type { EngineContext } from '../context/context.ts'
import { type Body, body, json, WITH_PICTURE } from '../requests/http.ts'
import { NEXT, type RouteGroup } from '../requests/route.ts'

/** Sign-in, share links, feedback and usage events: `/api/account`, `/api/account/…` and `/api/usage`. */
export const accountRoutes: RouteGroup = async ({ context, request, response, url: { pathname } }) => {
  const isPost = request.method === 'POST'
  if (pathname === '/api/usage' && isPost) {
    const { event, props } = await body(request)
    return json(response, { ok: context.usage.capture(asText(event), props, 'page') })
  }
  if (!pathname.startsWith('/api/account')) return NEXT
  if (pathname === '/api/account') return json(response, await context.account.status())
  if (pathname === '/api/account/shares') return json(response, { shares: loadShares() })
  if (!isPost) return json(response, { error: 'Use POST.' }, 405)
  const action = ACTIONS.get(pathname)
  if (!action) return json(response, { error: 'Not found.' }, 404)
  json(response, await action(context, await body(request, LIMITS[pathname])))
}

/** In bytes, for requests with more than text: a walkthrough with its code, or a screenshot. */
const LIMITS: Record<string, number> = {
  '/api/account/share': 100 * 2 ** 20,
  '/api/account/feedback': WITH_PICTURE,
}

/** Handlers of POST requests by path. Each returns the response data. */
const ACTIONS = new Map<string, (context: EngineContext, body: Body) => Promise<unknown>>([
  ['/api/account/code', sendCode],
  ['/api/account/verify', verify],
  ['/api/account/signout', signOut],
  ['/api/account/share', share],
  ['/api/account/unshare', unshare],
  ['/api/account/feedback', sendFeedback],
])

const DONE = { ok: true }

async function sendCode({ account, usage, port }: EngineContext, body: Body) {
  const mode = body.mode === 'signup' ? 'signup' : 'login'
  await account.requestCode({
    email: asText(body.email),
    mode,
    firstName: asText(body.firstName),
    lastName: asText(body.lastName),
    redirectTo: `http://127.0.0.1:${port}/account/signed-in`,
  })
  usage.capture('sign-in email sent', { mode })
  return DONE
}

async function verify(context: EngineContext, { email, code }: Body) {
  const status = await context.account.verify(asText(email), asText(code))
  context.usage.capture('signed in', { method: 'code' })
  context.queueStories()
  return status
}

async function signOut({ account, usage }: EngineContext) {
  // Send the event before signing out, so that it still belongs to the user.
  usage.capture('signed out')
  usage.reset()
  await account.signOut()
  return DONE
}

interface Shared {
  share: ShareLink
  /** The number of files left out because they may contain secrets. */
  hidden: number
}

/** Links being created, by walk key. A double click must not create a second link that the user couldn't withdraw. */
const sharing = new Map<string, Promise<Shared>>()

async function share(context: EngineContext, { walk, walkthrough }: Body): Promise<Shared> {
  if (!validWalkKey(walk)) throw new AccountError('Not a walkthrough.')
  const known = findShare(walk)
  if (known) return { share: known, hidden: 0 }
  const running = sharing.get(walk) ?? makeLink(context, walk, walkthrough).finally(() => sharing.delete(walk))
  sharing.set(walk, running)
  return running
}

async function makeLink({ account, usage }: EngineContext, walk: string, walkthrough: unknown): Promise<Shared> {
  const cleaned = await cleanShare(walkthrough)
  if (!cleaned) throw new AccountError('Nothing in this walkthrough can be shared.')
  const { data, key } = await sealShare(cleaned.walk)
  const id = await account.share(data)
  const steps = cleaned.walk.steps.length
  const link = { id, url: shareUrl(id, key), at: Date.now(), steps }
  rememberShare(walk, link)
  usage.capture('walkthrough shared', { kind: walk.includes('|cw|') ? 'comment' : 'change', steps })
  return { share: link, hidden: cleaned.hidden }
}

async function unshare({ account }: EngineContext, { walk }: Body) {
  const known = validWalkKey(walk) && findShare(walk)
  if (known) {
    await account.unshare(known.id)
    forgetShare(walk)
  }
  return DONE
}

async function sendFeedback({ account, usage }: EngineContext, note: Body) {
  const report = cleanFeedback(note)
  const answer = await account.sendFeedback(report)
  usage.capture('feedback sent', { kind: report.kind ?? 'none' })
  return answer
}
