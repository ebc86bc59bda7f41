import { engineUrl } from '../../../common/engine-api.ts'
import type { AnalysisProgress } from '../../../common/records/analysis.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { changeTitle, currentChange } from '../../core/change/changes.ts'
import { postJson } from '../../core/engine/requests.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import type { Html } from '../../kit/markup/html.ts'
import {
  errorCardHtml,
  litGhosts,
  loadingCardHtml,
  sideSkeletonHtml,
  stepListHtml,
} from '../../kit/pieces/status-cards.ts'
import { plural } from '../../kit/pieces/text.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { notificationsOn } from './old-and-new.ts'

const FADE_MS = 500

/** The number of items in each step of the first analysis, by change id. */
const stepTotals = new Map<string, number[]>()

export function startOverlay(): void {
  on('click', '#loadRetry', () => void requestRetry(pageState.openId!))
  on('click', '#loadCopy', () => void copyText(currentChange()?.analysisError ?? '', 'Copied', 'Couldn’t copy that'))
}

/** Covers the map and the panel until a change has loaded. Null removes the overlay. */
export function showLoadingOverlay(id: string | null): void {
  const change = pageState.changes.find((each) => each.id === id)
  if (!change) {
    hideOverlay()
    return
  }
  draw(layer('loadMap', '.mapwrap'), cardOf(change))
  if (hasFailed(change)) document.getElementById('loadSide')?.remove()
  else draw(layer('loadSide', 'aside'), sideSkeletonHtml())
  drawSteps()
}

function layer(id: string, over: string): HTMLElement {
  let el = document.getElementById(id)
  if (!el) {
    el = document.createElement('div')
    el.id = id
    document.querySelector(over)!.append(el)
  }
  // Cancels a fade-out.
  el.className = 'loading'
  return el
}

function hideOverlay(): void {
  const map = document.getElementById('loadMap')
  const side = document.getElementById('loadSide')
  if (!map) side?.remove()
  if (!map || map.classList.contains('ready')) return
  const layers = [map, side].filter((el) => el !== null)
  for (const el of layers) el.classList.add('ready')
  setTimeout(() => {
    for (const el of layers) if (el.classList.contains('ready')) el.remove()
  }, FADE_MS)
}

const hasFailed = (change: WorkItem) => !change.version && Boolean(change.analysisError)

function cardOf(change: WorkItem): Html {
  const title = changeTitle(change)
  if (hasFailed(change)) {
    return errorCardHtml({
      title: `Couldn’t analyze ${title}`,
      error: change.analysisError!,
      canRetry: !exportedPage,
    })
  }
  if (change.version) return loadingCardHtml({ title: `Opening ${title}` })
  return loadingCardHtml({
    title: `Analyzing ${title}`,
    sub: sizeOf(change),
    steps: true,
    hint: notificationsOn()
      ? 'You can switch worktrees. We’ll tell you when it’s ready.'
      : 'You can switch worktrees while this runs.',
  })
}

function sizeOf({ changed, ahead }: WorkItem): string | undefined {
  if (changed) return `${plural(changed, 'file')} changed`
  return ahead ? `${plural(ahead, 'commit')} ahead` : undefined
}

export function noteProgress(id: string, { step, total }: AnalysisProgress): void {
  const totals = stepTotals.get(id) ?? []
  totals[step] = total
  stepTotals.set(id, totals)
  if (id === pageState.openId) drawSteps()
}

function drawSteps(): void {
  const change = currentChange()
  const steps = document.getElementById('loadSteps')
  if (steps) draw(steps, stepListHtml(change?.progress, change && stepTotals.get(change.id)))
  const lit = litGhosts(change?.progress)
  for (const [at, ghost] of document.querySelectorAll('#loadMap .ghost').entries()) {
    ghost.classList.toggle('in', at < lit)
  }
}

/** Makes the engine analyze a change again. The result arrives as an event. */
export async function requestRetry(id: string): Promise<void> {
  const { error } = await postJson(engineUrl('POST /api/analysis/retry', { s: id }))
  if (error) toast(error)
}
