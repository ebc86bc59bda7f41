import type { RiskSet, RisksReply, WalkRisksReply } from '../../../common/records/risks.ts'
import { walkRisks } from '../../ai/risks/walk-risks.ts'
import { body, json, oneOf } from '../requests/http.ts'
import { type ChangeRouteGroup, NEXT } from '../requests/route.ts'
import { partAt, textRoutes } from '../requests/text-routes.ts'

const MARKS = ['checked', 'wrong'] as const
const KEY_LENGTH = 64

/** The risks of a change, and the user's marks on them: `/api/risks`, `/api/walk-risks` and `/api/risk-mark`. */
export const risksRoutes: ChangeRouteGroup = async (call) => {
  const { context, request, response, url, change } = call
  if (url.pathname !== '/api/risk-mark') return readTexts(call)
  if (request.method !== 'POST') return NEXT
  const { key, mark } = await body(request)
  if (typeof key !== 'string' || key === '' || key.length > KEY_LENGTH) {
    return json(response, { error: 'Expected { key, mark: "checked" | "wrong" | null }.' }, 400)
  }
  await context.markRisk(change, key, oneOf(MARKS, mark))
  json(response, { ok: true })
}

const readTexts = textRoutes({
  '/api/risks': async ({ context, change, changeKey, go, force }): Promise<RisksReply> => {
    if (go) context.assessRisks(change.id, force)
    return { ...(await context.readRisks(change)), change: changeKey }
  },

  '/api/walk-risks': async ({
    context,
    change,
    url,
    settings,
    written,
    changeKey,
    go,
    force,
  }): Promise<WalkRisksReply> => {
    const place = url.searchParams.get('part')
    const part = place ? await partAt(written, place) : undefined
    if (place && !part) return { state: 'none' }
    const options = { ...context.riskOptions(change, settings)!, part }
    const key = [changeKey, 'risks', ...(place ? [place] : [])].join('|')
    const reply = await context.readOrWrite<RiskSet>(key, {
      read: () => walkRisks({ ...options, generate: false }),
      async write() {
        const risks = await walkRisks({ ...options, generate: true, force })
        if (risks) context.usage.capture('risks written', { risks: risks.risks.length })
      },
      go,
      force,
    })
    if (reply.state === 'working') return { state: 'working' }
    return reply.state === 'ready' ? { state: 'ready', risks: reply.text } : reply
  },
})
