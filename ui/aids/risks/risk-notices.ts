import type { Risk } from '../../../common/records/risks.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { branchEnd, changeTitle } from '../../core/change/changes.ts'
import { usageEvent } from '../../core/engine/page-api.ts'
import { batch, mayNotify } from '../../core/notices.ts'
import { riskCache, riskSummary } from '../../core/risk-model.ts'
import { pageState } from '../../core/state/state.ts'
import { higherLayers } from '../higher-layers.ts'

/** Keys of known risks, by change id. Each is announced only once. */
const notifiedMustRisks = new Map<string, Set<string>>()

/** Change ids and keys of fixed risks for which a usage event was sent. */
const fixedNoted = new Set<string>()

interface Found {
  change: WorkItem
  /** The first new risk. `count` is the number of new ones. */
  risk: Risk
  count: number
}

const queueNotice = batch<Found>(
  (found) => {
    const { title, body } = noticeOf(found)
    higherLayers.notify(title, body, found[0]!.change.id)
  },
  ({ change }) => change.id,
)

function noticeOf(found: readonly Found[]): { title: string; body: string } {
  const { change, risk, count } = found[0]!
  if (found.length > 1) {
    return {
      title: `Before you merge: ${found.length} changes`,
      body: found.map((each) => branchEnd(each.change)).join(', '),
    }
  }
  return {
    title: `Before you merge: ${changeTitle(change)}`,
    body: riskSummary(risk) + (count > 1 ? ` · +${count - 1} more` : ''),
  }
}

/** Notifies the user about new risks to fix before merging. Call this whenever the risks of a change were loaded. */
export function noticeMustRisks(id: string): void {
  const change = pageState.changes.find((each) => each.id === id)
  const { risks, marks, stale } = riskCache.get(id) ?? {}
  if (!change || !risks || stale) return
  for (const risk of risks.risks) if (risk.state === 'fixed') noteFixed(id, risk)
  const known = notifiedMustRisks.get(id) ?? new Set()
  notifiedMustRisks.set(id, known)
  const news = risks.risks.filter(
    ({ tier, state, key }) => tier === 'must' && state !== 'fixed' && !marks?.[key] && !known.has(key),
  )
  for (const { key } of news) known.add(key)
  const [risk] = news
  if (!risk || !higherLayers.notificationsOn() || !mayNotify(id)) return
  for (const { kind } of news) usageEvent('risk', { level: 'must', kind, action: 'notified' })
  queueNotice({ change, risk, count: news.length })
}

function noteFixed(changeId: string, { key, tier, kind }: Risk): void {
  const name = `${changeId}|${key}`
  if (fixedNoted.has(name)) return
  fixedNoted.add(name)
  usageEvent('risk', { level: tier, kind, action: 'fixed' })
}
