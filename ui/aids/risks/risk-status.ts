import type { Comment } from '../../../common/records/comments.ts'
import type { KeptRisks } from '../../core/risk-model.ts'
import { clock, minutesAgo, plural } from '../../kit/pieces/text.ts'

/** "Codex’s", or "the" when nobody knows who it was. */
export function possessive(agent: string): string {
  return agent ? `${agent}’s` : 'the'
}

/** The first agent of a change. */
interface Agent {
  /** Empty without one. */
  name: string
  working: boolean
  /** When the change or an agent at it last moved, in milliseconds. */
  movedAt?: number
}

/** The engine looks once a change has been quiet for a minute and a half, give or take how often it sees to that. */
export const LOOKS_WITHIN_MS = 105_000

/** How the search for risks stands, in a line. */
export interface RiskStatus {
  text: string
  tip?: string
  /** "turns" while it is under way, "done" when it found nothing. */
  mark: 'ring' | 'turns' | 'done'
  /** What the person can do about it. */
  action?: 'retry' | 'look'
}

/** Nothing when the risks themselves say enough. `files` is how many the change has, `shown` how many risks are on screen. */
export function riskStatus(
  kept: KeptRisks | undefined,
  { name, working, movedAt }: Agent,
  { files, shown }: { files: number; shown: number },
  now = Date.now(),
): RiskStatus | undefined {
  if (!kept || kept.state === 'off') return undefined
  const whose = possessive(name)
  // After that it looks no more by itself, as at older work.
  const looksSoon = working || now - (movedAt ?? now) < LOOKS_WITHIN_MS
  if (kept.state === 'working') return { mark: 'turns', text: `Looking for risks in ${whose} last edit…` }
  if (kept.state === 'error') {
    return { mark: 'ring', text: 'Couldn’t look for risks', tip: kept.error, action: 'retry' }
  }
  if (kept.state === 'none') {
    if (!looksSoon) return { mark: 'ring', text: 'Not looked for risks yet', action: 'look' }
    if (!working) return { mark: 'ring', text: 'Looks for risks once the change is quiet a minute', action: 'look' }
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

/** What became of a request to fix a risk. */
export interface RiskFix {
  state: 'still' | 'fixing' | 'sent'
  text: string
}

/** Nothing when there was none, or when it is settled. */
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
