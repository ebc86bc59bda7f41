import type { RiskSet } from '../../../common/records/risks.ts'
import { walkRisks } from '../../ai/risks/walk-risks.ts'
import { Refused } from '../../base/refused.ts'
import { oneOf } from '../requests/http.ts'
import { type ChangeRoutes, DONE } from '../requests/route.ts'
import { partAt, textRoutes } from '../requests/text-routes.ts'

const MARKS = ['checked', 'wrong'] as const
const KEY_LENGTH = 64

/** The risks of a change, and the user's marks on them. */
export const risksRoutes = {
  async 'POST /api/risk-mark'({ engine, change, body: { key, mark } }) {
    if (typeof key !== 'string' || key === '' || key.length > KEY_LENGTH) {
      throw new Refused('Expected { key, mark: "checked" | "wrong" | null }.')
    }
    await engine.texts.markRisk(change, key, oneOf(MARKS, mark))
    return DONE
  },

  ...textRoutes({
    async 'GET /api/risks'({ engine, change, changeKey, go, force }) {
      if (go) engine.texts.assessRisks(change.id, force)
      return { ...(await engine.texts.readRisks(change)), change: changeKey }
    },

    async 'GET /api/walk-risks'({ engine, change, settings, written, changeKey, go, force, query: { part: place } }) {
      const part = place ? await partAt(written, place) : undefined
      if (place && !part) return { state: 'none' }
      const options = { ...engine.texts.riskOptions(change, settings)!, part }
      const key = [changeKey, 'risks', ...(place ? [place] : [])].join('|')
      const reply = await engine.texts.readOrWrite<RiskSet>(key, {
        read: () => walkRisks({ ...options, generate: false }),
        async write() {
          const risks = await walkRisks({ ...options, generate: true, force })
          if (risks) engine.usage.capture('risks written', { risks: risks.risks.length })
        },
        go,
        force,
      })
      if (reply.state === 'working') return { state: 'working' }
      return reply.state === 'ready' ? { state: 'ready', risks: reply.text } : reply
    },
  }),
} satisfies ChangeRoutes
