import type { Analysis } from '../../../../common/records/analysis.ts'
import type { WalkStep } from '../../../../common/records/walkthrough.ts'
import { canWalk, changeOpen } from '../../../core/change/changes.ts'
import { usageEvent } from '../../../core/engine/page-api.ts'
import { redraw, renderAll } from '../../../core/state/redraw.ts'
import { reviewState } from '../../../core/state/review-state.ts'
import { historyState, pageState } from '../../../core/state/state.ts'
import { markViewed, viewedState } from '../../../core/viewed.ts'
import {
  type CommentWalkRef,
  currentStep,
  currentWalkthrough,
  hasWalkPlan,
  onSplitOverview,
  stepLine,
  type Tour,
  tourState,
  walkKey,
  walkPlanCache,
  walkSteps,
  walkthroughCache,
} from '../../../core/walk-model.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { codeFileOf, nodeById, openFileAt, selectedNode, setSelectionPath } from '../../../review/model/selection.ts'
import { openAiSheet } from '../../ai-source/ai-sheet.ts'
import { ensureRisks } from '../../risks/risk-loader.ts'
import { upstairs } from '../../upstairs.ts'
import { isAiOff, walkState, walkWriting } from './state.ts'
import { drawPane, followWalk, loadCommentWalks, loadWalkPlan } from './walk-loader.ts'

interface OpenOptions {
  /** Has it written, and goes to its first step. */
  start?: boolean
  /** One of the parts that the change is split into. */
  part?: number
}

const kindOf = (tour: Pick<Tour, 'sub'>) => ({ kind: tour.sub ? 'comment' : 'change' }) as const

/** The tour is still on this walkthrough. */
const isShown = (key: string) => tourState.tour !== null && walkKey() === key

/** Leads through the open change, through a part of it, or through what an agent did about a comment. */
export async function openWalkthrough(sub?: CommentWalkRef, { start = false, part }: OpenOptions = {}): Promise<void> {
  const { cur: change } = pageState
  if (!canWalk() || !change) return
  upstairs.showPane()
  if (!tourState.tour) usageEvent('walkthrough opened', kindOf({ sub }))
  if (!sub) void ensureRisks(change)
  const { chapter } = reviewState
  const isNarrowed = !sub && !tourState.tour && chapter?.at === change
  const own = part ?? (isNarrowed ? chapter.part : undefined)
  reviewState.chapter = own === undefined ? null : { at: change, part: own }
  const hasParts = !sub && own === undefined && (await isSplit(change, start))
  if (!hasParts) await openWalk({ at: change, step: 0, sub, part: own }, start)
  offerFirstAction()
}

/** Whoever came by a key has it written, or begins a part, with the next one. A walkthrough that is there takes the arrows. */
function offerFirstAction(): void {
  if (!tourState.tour || document.activeElement !== document.body) return
  byId('pane').querySelector<HTMLElement>('.wgo > .primary:not(#tourStart)')?.focus({ preventScroll: true })
}

export function resumeWalkthrough(): void {
  const { tour } = tourState
  if (!tour || isAiOff() || walkthroughCache.get(walkKey())?.state !== 'off') return
  walkthroughCache.delete(walkKey())
  void openWalkthrough(tour.sub, { part: tour.part })
}

/** Shows the parts of a change that is too big for one walkthrough. True: there is nothing more to open. */
async function isSplit(change: string, start: boolean): Promise<boolean> {
  const last = walkPlanCache.get(change)
  // AI texts may have been turned on since.
  const known = last?.state === 'off' ? undefined : last
  const isUnsure = !known || hasWalkPlan(change)
  if (isUnsure) {
    tourState.tour = { at: change, step: 0 }
    clearPane()
    setSelectionPath([])
    renderAll()
  }
  const loading = loadWalkPlan(change)
  if (!known || known.state === 'working') await loading
  else if (isUnsure) {
    void loading.then(({ state }) => {
      if (state === 'small' && isShown(change)) void openWalkthrough()
    })
  }
  if (pageState.cur !== change || (isUnsure && !isShown(change))) return true
  if (!hasWalkPlan(change)) return false
  showParts()
  if (start && walkPlanCache.get(change)?.state === 'none') void loadWalkPlan(change, { go: true })
  return true
}

/** Has the open change split into parts. */
export async function splitChange(): Promise<void> {
  await loadWalkPlan(pageState.cur!, { go: true })
  offerFirstAction()
}

/** Shows the parts that the change is split into, to choose from. */
export function showParts(): void {
  tourState.tour = { at: pageState.cur!, step: 0 }
  reviewState.chapter = null
  goToStep(0)
}

async function openWalk(tour: Tour, start: boolean): Promise<void> {
  const { at: change, sub } = tour
  const key = walkKey(tour)
  tourState.tour = tour
  readBeside = pageState.A
  const last = walkState.stepPerWalk.get(key) ?? 0
  // The walkthrough may have become shorter.
  const isPastEnd = walkSteps().length > 0 && last > walkSteps().length + 1
  if (!walkState.commentWalkLists.has(change)) {
    void loadCommentWalks(change).then(() => tourState.tour?.at === change && drawPane())
  }
  goToStep(isPastEnd ? 0 : last)
  walkState.startWhenWritten = start
  await followWalk(tour, {}, () => takeAnswer(key))
  const isUnwritten = walkthroughCache.get(key)?.state === 'none'
  if (isUnwritten && (sub || start) && isShown(key)) await writeWalkthrough()
}

/** Has the open walkthrough written, and shows it as it grows. */
export async function writeWalkthrough(): Promise<void> {
  const { tour } = tourState
  if (!tour) return
  const key = walkKey(tour)
  walkthroughCache.set(key, { state: 'loading' })
  goToStep(0, false)
  await followWalk(tour, { go: true }, () => takeAnswer(key))
  const state = walkthroughCache.get(key)?.state
  if (pageState.cur !== tour.at) return
  if (state === 'off') openAiSheet()
  if (tour.sub && state === 'ready') {
    await loadCommentWalks(tour.at)
    drawPane()
  }
}

/** What the selection was made for: a step that has become another is shown anew. */
let shownStep: WalkStep | undefined

function takeAnswer(key: string): void {
  const { tour } = tourState
  // Without it the overview tells of the walkthrough. Whoever has gone elsewhere isn't called back.
  if (!tour || !isShown(key) || !selectionOnStep(tour)) {
    drawPane()
    return
  }
  const count = walkSteps().length
  if (walkState.startWhenWritten && count > 0) {
    walkState.startWhenWritten = false
    goToStep(tour.step >= 1 && tour.step <= count ? tour.step : 1)
  } else if (isSamePlace(currentStep(), shownStep)) {
    redraw('map')
    drawPane()
  } else goToStep(tour.step, false)
}

function isSamePlace(a: WalkStep | undefined, b: WalkStep | undefined): boolean {
  return a?.file === b?.file && `${a?.hunks}` === `${b?.hunks}`
}

/** Closes what else the pane could show. */
function clearPane(): void {
  Object.assign(reviewState, { agentTab: false, issueSel: null, fileGroup: null, homeFilter: null })
  walkState.tourMore = false
}

/** Shows a step of the open walkthrough: 0 is its intro, and the end comes after the last. */
export function goToStep(wanted: number, scroll = true): void {
  const { tour } = tourState
  if (!tour || !changeOpen()) return
  const steps = walkSteps()
  const end = walkWriting() || steps.length === 0 ? steps.length : steps.length + 1
  tour.step = Math.max(0, Math.min(wanted, end))
  const key = walkKey()
  walkState.stepPerWalk.set(key, tour.step)
  if (steps.length > 0 && tour.step > steps.length) reportFinished(key, tour)
  clearPane()
  // Before its file is opened, which would else show only what is new since it was viewed.
  if (!tour.sub) markPassed(steps.slice(0, tour.step))
  const step = currentStep()
  shownStep = step
  const pane = byId('pane')
  const top = pane.scrollTop
  if (step && !tour.sub) {
    historyState.replaceNextVisit = true
    openFileAt(step.file, stepLine(step), { compose: false })
    if (scroll) scrollToMark(pane)
  } else {
    const node = step && nodeById(`file:${step.file}`)
    setSelectionPath(node ? [node.id] : [])
    if (node) pageState.tab = 'code'
    renderAll()
    if (scroll) pane.scrollTop = 0
  }
  if (!scroll) pane.scrollTop = top
}

function reportFinished(key: string, tour: Tour): void {
  const { finishReported } = walkState
  if (finishReported.has(key)) return
  finishReported.add(key)
  usageEvent('walkthrough finished', kindOf(tour))
}

function markPassed(steps: readonly WalkStep[]): void {
  const files = new Set(steps.map((step) => step.file).filter((file) => viewedState(file) !== 'viewed'))
  if (files.size === 0) return
  void markViewed([...files], true)
  queueMicrotask(() => redraw('list'))
}

const BELOW_HEAD = 16
const BLOCK_BELOW_HEAD = 8
/** So much higher than the mark a block of the pane is still shown with it. */
const NEAR = 120

/** Brings the shown step's mark under the header, with what stands right above it. */
function scrollToMark(pane: HTMLElement): void {
  const mark = pane.querySelector('.tmark > .on')
  if (!mark) return
  const topOf = (el: Element) => el.getBoundingClientRect().top
  const children = [...pane.children]
  const head = children.find((el) => el.matches('.walkhead'))
  const under = topOf(pane) + (head?.clientHeight ?? 0)
  const at = topOf(mark)
  const block = children.find((el) => el.matches('.reaches, .attn') && at - topOf(el) > 0 && at - topOf(el) < NEAR)
  pane.scrollTop += block ? topOf(block) - under - BLOCK_BELOW_HEAD : at - under - BELOW_HEAD
}

/** Goes to the next (1) or previous (-1) step in another file. */
export function stepToOtherFile(direction: 1 | -1): void {
  const { tour } = tourState
  if (!tour) return
  const steps = walkSteps()
  const file = currentStep()?.file
  if (direction === 1) {
    const next = steps.findIndex((step, at) => at >= tour.step && step.file !== file)
    goToStep(next < 0 ? steps.length + 1 : next + 1)
    return
  }
  const before = steps.slice(0, Math.max(0, tour.step - 1)).findLast((step) => step.file !== file)
  goToStep(before ? steps.findIndex((step) => step.file === before.file) + 1 : 0)
}

export function leaveWalkthrough(): void {
  if (!tourState.tour) return
  closeTour()
  if (pageState.sel) pageState.tab = 'code'
  renderAll()
}

/** Folds the text that was unfolded; leaves the walkthrough with the next press. */
export function closeStep(): void {
  if (!walkState.tourMore) {
    leaveWalkthrough()
    return
  }
  walkState.tourMore = false
  drawPane()
}

/** For those who go on to draw something else. */
export function closeTour(): void {
  dropTour()
  reviewState.chapter = null
}

function dropTour(): void {
  tourState.tour = null
  walkState.tourMore = false
}

/** The version of the change that the open walkthrough was read for. */
let readBeside: Analysis | null = null

/**
 * Closes the walkthrough when the selection has gone elsewhere, and learns whether it still holds when the change has.
 * Called before all else that shows it is drawn.
 */
export function checkTour(): void {
  const { tour } = tourState
  if (!tour) return
  if (!selectionOnStep(tour)) dropTour()
  else if (readBeside !== pageState.A && !onSplitOverview()) {
    readBeside = pageState.A
    void followWalk(tour, {}, () => takeAnswer(walkKey(tour)))
  }
}

function selectionOnStep({ at, sub }: Tour): boolean {
  if (at !== pageState.cur || reviewState.issueSel !== null || reviewState.agentTab) return false
  const step = currentStep()
  const node = selectedNode()
  if (!step) return sub !== undefined || !node
  if (sub && !nodeById(`file:${step.file}`)) return true
  return node !== undefined && codeFileOf(node) === step.file
}

/** Reads the walkthrough of a whole change, for those who may begin it. */
export async function prefetchWalkthrough(change: string): Promise<void> {
  if (!currentWalkthrough()) await followWalk({ at: change, step: 0 }, {}, () => takeAnswer(change))
}
