import type { Comment } from '../../../common/records/comments.ts'
import type { KeptRisks } from '../../core/risk-model.ts'
import { clock, minutesAgo, plural } from '../../kit/pieces/text.ts'

/** Returns "Codex’s", or "the" without a name. */
export function possessive(agent: string): string {
  return agent ? `${agent}’s` : 'the'
}

interface Agent {
  /** Empty if there is no agent. */
  name: string
  working: boolean
  /** Time of the last edit or activity of an agent, in milliseconds. */
  movedAt?: number
}

/** The engine searches for risks within this time after the last activity. */
export const LOOKS_WITHIN_MS = 105_000

export interface RiskStatus {
  text: string
  tip?: string
  /** "turns" during the search, "done" if it found nothing. */
  mark: 'ring' | 'turns' | 'done'
  action?: 'retry' | 'look'
}

/** Returns undefined if the risks on screen make it clear. `shown` counts them, and `files` the changed files. */
export function riskStatus(
  kept: KeptRisks | undefined,
  { name, working, movedAt }: Agent,
  { files, shown }: { files: number; shown: number },
  now = Date.now(),
): RiskStatus | undefined {
  if (!kept || kept.state === 'off') return undefined
  const whose = possessive(name)
  // Later, the engine doesn't start a search by itself.
  const looksSoon = working || now - (movedAt ?? now) < LOOKS_WITHIN_MS
  if (kept.state === 'working') return { mark: 'turns', text: `Looking for risks in ${whose} last edit…` }
  if (kept.state === 'error') {
    return { mark: 'ring', text: 'Couldn’t look for risks', tip: kept.error, action: 'retry' }
  }
  if (kept.state === 'none') {
    if (!looksSoon) return { mark: 'ring', text: 'Not looked for risks yet', action: 'look' }
    if (!working) return { mark: 'ring', text: 'Looks for risks once the change is quiet', action: 'look' }
    return {
      mark: 'ring',
      text: name ? `Looks for risks when ${name} stops` : 'Looks for risks once the code is quiet',
    }
  }
  if (kept.stale) {
    const text = `From before ${whose} latest edit`
    if (!looksSoon) return { mark: 'ring', text, action: 'look' }
    return { mark: 'ring', text: `${text} · looks again when ${name && working ? 'it stops' : 'the code is quiet'}` }
  }
  if (shown > 0) return undefined
  const ago = minutesAgo(kept.risks?.at, now)
  return {
    mark: 'done',
    text: `Nothing stood out in ${whose} last edit${ago && ` · ${ago}`}`,
    tip: `Looked for data loss, security holes, wrong amounts, things that break and edge cases in ${plural(files, 'file')}.`,
  }
}

/** The state of a request to fix a risk. */
export interface RiskFix {
  state: 'still' | 'fixing' | 'sent'
  text: string
}

/** Returns undefined if there is no request, or if it is settled. */
export function riskFixState(
  request: Comment | undefined,
  kept: KeptRisks | undefined,
  { name, working }: Agent,
): RiskFix | undefined {
  if (!request) return undefined
  const { delivered, createdAt, status } = request
  const agent = delivered?.name || name || 'the agent'
  const isNewer = delivered && !kept?.stale && (kept?.risks?.at ?? 0) > Date.parse(delivered.at)
  if (isNewer) return { state: 'still', text: `Still there after ${possessive(agent)} edit` }
  if (status !== 'open') return undefined
  const time = clock(createdAt)
  if (delivered && working) return { state: 'fixing', text: `${agent} is fixing · sent ${time}` }
  return { state: 'sent', text: `${delivered ? 'Sent to' : 'Waiting for'} ${agent} · ${time}` }
}
