import type { AiOffState } from '../../../common/records/ai.ts'
import type { RisksReply } from '../../../common/records/risks.ts'
import { currentChange, movedAt, workingAgent } from '../../core/change/changes.ts'
import { readAiText } from '../../core/engine/ai-texts.ts'
import { joinWishes, oneAtATime } from '../../core/engine/one-at-a-time.ts'
import { queryOf } from '../../core/engine/page-api.ts'
import { keepRisks, riskCache } from '../../core/risk-model.ts'
import { redraw, redrawPane } from '../../core/state/redraw.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { noticeMustRisks } from './risk-notices.ts'
import { LOOKS_WITHIN_MS } from './risk-status.ts'

/** At the start many changes may have some. */
const AT_ONCE = 3

interface Wishes {
  /** Has them looked for when there are none. */
  go?: boolean
  /** Also when there are. */
  force?: boolean
}

/** Has the page know a change's risks as they are now. */
export async function loadRisks(changeId: string, wishes: Wishes = {}): Promise<void> {
  if (!exportedPage) await load(changeId, wishes)
}

const load = oneAtATime(async (changeId, { go, force }: Wishes) => {
  const asked = `/api/risks${queryOf(changeId)}${go ? '&go=1' : ''}${force ? '&force=1' : ''}`
  const isNews = keepRisks(changeId, await readAiText<RisksReply | AiOffState>(asked))
  noticeMustRisks(changeId)
  drawOnceQuiet(changeId)
  if (isNews && changeId === pageState.openId) drawRisks()
}, joinWishes)

let quiet: ReturnType<typeof setTimeout> | undefined

/** What is said of the next look for risks holds for a while only. */
function drawOnceQuiet(changeId: string): void {
  const open = currentChange()
  if (open?.id !== changeId) return
  clearTimeout(quiet)
  const wait = movedAt(open) + LOOKS_WITHIN_MS - Date.now()
  if (wait > 0) quiet = setTimeout(drawRisks, wait + 1000)
}

/** Draws all that shows the open change's risks. Whoever is writing in the pane isn't disturbed. */
export function drawRisks(): void {
  redraw('header')
  if (pageState.analysis) redraw('map')
  if (document.activeElement?.localName !== 'textarea') redrawPane()
}

/** Has them looked for, if that has not been done, before somebody reads the change in a walkthrough. */
export async function ensureRisks(changeId: string): Promise<void> {
  const known = riskCache.get(changeId)
  // AI texts may have been turned on since.
  if (!known || known.state === 'off') await loadRisks(changeId)
  const open = currentChange()
  if (open?.id !== changeId || workingAgent(open)) return
  if (riskCache.get(changeId)?.state === 'none') await loadRisks(changeId, { go: true })
}

/** Loads what the changes have to be settled when the page opens: that is no news. */
export async function seedMustRisks(): Promise<void> {
  const changes = pageState.changes.filter(({ risks }) => risks && risks.must > 0).values()
  const loadSome = async () => {
    for (const { id } of changes) await loadRisks(id)
  }
  await Promise.all(Array.from({ length: AT_ONCE }, loadSome))
}
