import type { RiskSet, RisksReply, WalkRisksReply } from '../../../common/records/risks.ts'
import { storyError } from '../../ai/models/answer.ts'
import { storySettings } from '../../ai/models/model-settings.ts'
import { changeRisks } from '../../ai/risks/risks.ts'
import { walkRisks } from '../../ai/risks/walk-risks.ts'
import { NO_CONTEXT } from '../../ai/texts.ts'
import { readOrWrite } from '../../ai/write-run.ts'
import { loadRiskMarks, saveNotAProblem, saveRiskMark } from '../../work/session/work-state.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import type { EngineContext } from '../context/context.ts'
import { body, json, oneOf } from '../requests/http.ts'
import { type ChangeRouteGroup, NEXT } from '../requests/route.ts'
import { partAt, textRoutes } from '../requests/text-routes.ts'

const MARKS = ['checked', 'wrong'] as const
const KEY_LENGTH = 64

/** What to check before merging: `/api/risks` and others. */
export const risksRoutes: ChangeRouteGroup = async (...given) => {
  const [context, request, response, { pathname }, , session] = given
  if (pathname !== '/api/risk-mark') return readTexts(...given)
  if (request.method !== 'POST') return NEXT
  const { key, mark } = await body(request)
  if (typeof key !== 'string' || key === '' || key.length > KEY_LENGTH) {
    return json(response, { error: 'Expected { key, mark: "checked" | "wrong" | null }.' }, 400)
  }
  const chosen = oneOf(MARKS, mark)
  const { id } = session
  saveRiskMark(id, key, chosen)
  const known = (await readRisks(context, session).catch(() => null)) ?? context.lastRisks.get(id)
  const risk = known?.risks.find((one) => one.key === key)
  // The next review is told what the reviewer has seen already.
  if (risk?.kind === 'behavior') saveNotAProblem(id, risk.headline, chosen === 'wrong')
  context.send('risks', { session: id })
  context.ws.emit('sessions')
  json(response, { ok: true })
}

const readTexts = textRoutes({
  '/api/risks': async ({ context, session, go, force }): Promise<RisksReply> => {
    const { risking, lastRisks, assessRisks, ws } = context
    const { id } = session
    if (go) assessRisks(id, force)
    const run = risking.get(id)
    if (run) return run.error === undefined ? { state: 'working' } : { state: 'error', error: run.error }
    try {
      const read = await readRisks(context, session)
      if (read && JSON.stringify(read) !== JSON.stringify(lastRisks.get(id))) {
        lastRisks.set(id, read)
        ws.emit('sessions')
      }
      const risks = read ?? lastRisks.get(id)
      if (!risks) return { state: 'none' }
      return { state: 'ready', risks, marks: loadRiskMarks()[id] ?? {}, ...(!read && { stale: true }) }
    } catch (error) {
      return { state: 'error', error: storyError(error) }
    }
  },

  '/api/walk-risks': async ({ context, session, url, settings, written, go, force }): Promise<WalkRisksReply> => {
    const place = url.searchParams.get('part')
    const part = place ? await partAt(written, place) : undefined
    if (place && !part) return { state: 'none' }
    const options = { ...context.riskOptions(session, settings)!, part }
    const key = [session.id, 'risks', ...(place ? [place] : [])].join('|')
    const reply = await readOrWrite<RiskSet>(context.walking, key, {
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

/** The risks written for the change as it is now; null without any. */
async function readRisks(context: EngineContext, session: WorktreeSession): Promise<RiskSet | null> {
  const settings = storySettings()
  const options = settings && context.riskOptions(session, settings)
  return options ? changeRisks({ ...options, context: NO_CONTEXT, generate: false }) : null
}
