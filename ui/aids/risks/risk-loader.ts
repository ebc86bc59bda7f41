import { engineUrl } from '../../../common/engine-api.ts'
import { currentChange, movedAt, workingAgent } from '../../core/change/changes.ts'
import { readAiText } from '../../core/engine/ai-texts.ts'
import { joinWishes, oneAtATime } from '../../core/engine/one-at-a-time.ts'
import { keepRisks, riskCache } from '../../core/risk-model.ts'
import { redraw, redrawPane } from '../../core/state/redraw.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { noticeMustRisks } from './risk-notices.ts'
import { LOOKS_WITHIN_MS } from './risk-status.ts'

/** Limits parallel requests, since many changes may have risks when the page opens. */
const AT_ONCE = 3

interface Wishes {
  /** Starts a search if there was none. */
  go?: boolean
  /** Starts a search in any case. */
  force?: boolean
}

/** Loads the risks of a change, and shows them if they are new. */
export async function loadRisks(changeId: string, wishes: Wishes = {}): Promise<void> {
  if (!exportedPage) await load(changeId, wishes)
}

const load = oneAtATime(async (changeId, { go, force }: Wishes) => {
  const reply = await readAiText(engineUrl('GET /api/risks', { s: changeId, go, force }))
  const isNews = keepRisks(changeId, reply)
  noticeMustRisks(changeId)
  drawOnceQuiet(changeId)
  if (isNews && changeId === pageState.openId) drawRisks()
}, joinWishes)

let quiet: ReturnType<typeof setTimeout> | undefined

/** The status depends on how long the change has been quiet, so it must be redrawn after that time. */
function drawOnceQuiet(changeId: string): void {
  const open = currentChange()
  if (open?.id !== changeId) return
  clearTimeout(quiet)
  const wait = movedAt(open) + LOOKS_WITHIN_MS - Date.now()
  if (wait > 0) quiet = setTimeout(drawRisks, wait + 1000)
}

/** Redraws everything that shows risks of the open change, except for the pane while the user is writing there. */
export function drawRisks(): void {
  redraw('header')
  if (pageState.analysis) redraw('map')
  if (document.activeElement?.localName !== 'textarea') redrawPane()
}

/** Starts the search for risks before a walkthrough, unless it has been done or an agent is working. */
export async function ensureRisks(changeId: string): Promise<void> {
  const known = riskCache.get(changeId)
  // AI texts may have been turned on since.
  if (!known || known.state === 'off') await loadRisks(changeId)
  const open = currentChange()
  if (open?.id !== changeId || workingAgent(open)) return
  if (riskCache.get(changeId)?.state === 'none') await loadRisks(changeId, { go: true })
}

/** Called when the page opens, before notifications start, so that known risks aren't announced as new. */
export async function seedMustRisks(): Promise<void> {
  const changes = pageState.changes.filter(({ risks }) => risks && risks.must > 0).values()
  const loadSome = async () => {
    for (const { id } of changes) await loadRisks(id)
  }
  await Promise.all(Array.from({ length: AT_ONCE }, loadSome))
}
