import { canWalk } from '../../../core/change/changes.ts'
import { usageEvent } from '../../../core/engine/page-api.ts'
import { renderAll } from '../../../core/state/redraw.ts'
import { reviewState } from '../../../core/state/review-state.ts'
import { pageState } from '../../../core/state/state.ts'
import {
  type CommentWalkRef,
  hasWalkPlan,
  type Tour,
  tourState,
  walkKey,
  walkPlanCache,
  walkSteps,
  walkthroughCache,
} from '../../../core/walk-model.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { setSelectionPath } from '../../../review/model/selection.ts'
import { openAiSheet } from '../../ai-source/ai-sheet.ts'
import { higherLayers } from '../../higher-layers.ts'
import { ensureRisks } from '../../risks/risk-loader.ts'
import { followTour } from './following.ts'
import { isAiOff, isShown, kindOf, walkState } from './state.ts'
import { clearPane, goToStep } from './steps.ts'
import { drawPane, loadCommentWalks, loadWalkPlan } from './walk-loader.ts'

interface OpenOptions {
  /** Writes the walkthrough if necessary, and opens its first step. */
  start?: boolean
  /** Index of one of the parts that the change is split into. */
  part?: number
}

/** Opens the walkthrough of the open change, of one of its parts, or of an agent's answer to a comment (`sub`). */
export async function openWalkthrough(sub?: CommentWalkRef, { start = false, part }: OpenOptions = {}): Promise<void> {
  const { openId: changeId } = pageState
  if (!canWalk() || !changeId) return
  higherLayers.showPane()
  if (!tourState.tour) usageEvent('walkthrough opened', kindOf({ sub }))
  if (!sub) void ensureRisks(changeId)
  const { chapter } = reviewState
  const isNarrowed = !sub && !tourState.tour && chapter?.at === changeId
  const own = part ?? (isNarrowed ? chapter.part : undefined)
  reviewState.chapter = own === undefined ? null : { at: changeId, part: own }
  const hasParts = !sub && own === undefined && (await isSplit(changeId, start))
  if (!hasParts) await openWalk({ at: changeId, step: 0, sub, part: own }, start)
  offerFirstAction()
}

/**
 * Focuses the button that writes the walkthrough or starts a part, so that Enter is enough. A finished walkthrough is
 * started with the arrow keys.
 */
function offerFirstAction(): void {
  if (!tourState.tour || document.activeElement !== document.body) return
  byId('pane').querySelector<HTMLElement>('.wgo > .primary:not(#tourStart)')?.focus({ preventScroll: true })
}

/** Reopens a walkthrough that couldn't be loaded while AI texts were off. */
export function resumeWalkthrough(): void {
  const { tour } = tourState
  if (!tour || isAiOff() || walkthroughCache.get(walkKey())?.state !== 'off') return
  walkthroughCache.delete(walkKey())
  void openWalkthrough(tour.sub, { part: tour.part })
}

/** Shows the parts of a change that is too big for one walkthrough. Returns true if nothing else is to be opened. */
async function isSplit(changeId: string, start: boolean): Promise<boolean> {
  const last = walkPlanCache.get(changeId)
  // AI texts may have been turned on since.
  const known = last?.state === 'off' ? undefined : last
  const isUnsure = !known || hasWalkPlan(changeId)
  if (isUnsure) {
    tourState.tour = { at: changeId, step: 0 }
    clearPane()
    setSelectionPath([])
    renderAll()
  }
  const loading = loadWalkPlan(changeId)
  if (!known || known.state === 'working') await loading
  else if (isUnsure) {
    void loading.then(({ state }) => {
      if (state === 'small' && isShown(changeId)) void openWalkthrough()
    })
  }
  if (pageState.openId !== changeId || (isUnsure && !isShown(changeId))) return true
  if (!hasWalkPlan(changeId)) return false
  showParts()
  if (start && walkPlanCache.get(changeId)?.state === 'none') void loadWalkPlan(changeId, { go: true })
  return true
}

/** Makes the engine split the open change into parts. */
export async function splitChange(): Promise<void> {
  await loadWalkPlan(pageState.openId!, { go: true })
  offerFirstAction()
}

export function showParts(): void {
  tourState.tour = { at: pageState.openId!, step: 0 }
  reviewState.chapter = null
  goToStep(0)
}

async function openWalk(tour: Tour, start: boolean): Promise<void> {
  const { at: changeId, sub } = tour
  const key = walkKey(tour)
  tourState.tour = tour
  walkState.readBeside = pageState.analysis
  const last = walkState.stepPerWalk.get(key) ?? 0
  // The walkthrough may have become shorter.
  const isPastEnd = walkSteps().length > 0 && last > walkSteps().length + 1
  if (!walkState.commentWalkLists.has(changeId)) {
    void loadCommentWalks(changeId).then(() => tourState.tour?.at === changeId && drawPane())
  }
  goToStep(isPastEnd ? 0 : last)
  walkState.startWhenWritten = start
  await followTour(tour)
  const isUnwritten = walkthroughCache.get(key)?.state === 'none'
  if (isUnwritten && (sub || start) && isShown(key)) await writeWalkthrough()
}

/** Makes the engine write the open walkthrough, and shows its progress. */
export async function writeWalkthrough(): Promise<void> {
  const { tour } = tourState
  if (!tour) return
  const key = walkKey(tour)
  walkthroughCache.set(key, { state: 'loading' })
  goToStep(0, false)
  await followTour(tour, { go: true })
  const state = walkthroughCache.get(key)?.state
  if (pageState.openId !== tour.at) return
  if (state === 'off') openAiSheet()
  if (tour.sub && state === 'ready') {
    await loadCommentWalks(tour.at)
    drawPane()
  }
}
