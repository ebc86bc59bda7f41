import type { ReplyOf } from '../../../common/engine-api.ts'
import { asText } from '../../../common/json-values.ts'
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
import { Refused } from '../../base/refused.ts'
import type { EngineContext } from '../context/context.ts'
import { DONE, type Routes } from '../requests/route.ts'

/** Sign-in, share links, feedback and usage events. */
export const accountRoutes = {
  'POST /api/usage': ({ engine, body: { event, props } }) => ({
    ok: engine.usage.capture(asText(event), props, 'page'),
  }),

  'GET /api/account': ({ engine }) => engine.account.status(),

  'GET /api/account/shares': () => ({ shares: loadShares() }),

  async 'POST /api/account/code'({ engine: { account, usage, port }, body }) {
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
  },

  async 'POST /api/account/verify'({ engine, body: { email, code } }) {
    const status = await engine.account.verify(asText(email), asText(code))
    engine.usage.capture('signed in', { method: 'code' })
    engine.texts.queueStories()
    return status
  },

  async 'POST /api/account/signout'({ engine: { account, usage } }) {
    // Send the event before signing out, so that it still belongs to the user.
    usage.capture('signed out')
    usage.reset()
    await account.signOut()
    return DONE
  },

  async 'POST /api/account/share'({ engine, body: { walk, walkthrough } }) {
    if (!validWalkKey(walk)) throw new Refused('Not a walkthrough.')
    const known = findShare(walk)
    if (known) return { share: known, hidden: 0 }
    const running = sharing.get(walk) ?? makeLink(engine, walk, walkthrough).finally(() => sharing.delete(walk))
    sharing.set(walk, running)
    return running
  },

  async 'POST /api/account/unshare'({ engine, body: { walk } }) {
    const known = validWalkKey(walk) && findShare(walk)
    if (known) {
      await engine.account.unshare(known.id)
      forgetShare(walk)
    }
    return DONE
  },

  async 'POST /api/account/feedback'({ engine: { account, usage }, body }) {
    const report = cleanFeedback(body)
    const answer = await account.sendFeedback(report)
    usage.capture('feedback sent', { kind: report.kind ?? 'none' })
    return answer
  },
} satisfies Routes

type Shared = ReplyOf<'POST /api/account/share'>

/** Links being created, by walk key. A double click must not create a second link that the user couldn't withdraw. */
const sharing = new Map<string, Promise<Shared>>()

async function makeLink({ account, usage }: EngineContext, walk: string, walkthrough: unknown): Promise<Shared> {
  const cleaned = await cleanShare(walkthrough)
  if (!cleaned) throw new Refused('Nothing in this walkthrough can be shared.')
  const { data, key } = await sealShare(cleaned.walk)
  const id = await account.share(data)
  const steps = cleaned.walk.steps.length
  const link = { id, url: shareUrl(id, key), at: Date.now(), steps }
  rememberShare(walk, link)
  usage.capture('walkthrough shared', { kind: walk.includes('|cw|') ? 'comment' : 'change', steps })
  return { share: link, hidden: cleaned.hidden }
}
