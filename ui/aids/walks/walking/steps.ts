import type { WalkStep } from '../../../../common/records/walkthrough.ts'
import { changeOpen } from '../../../core/change/changes.ts'
import type { Moves } from '../../../core/change/lines-now.ts'
import { usageEvent } from '../../../core/engine/page-api.ts'
import { redraw, renderAll } from '../../../core/state/redraw.ts'
import { reviewState } from '../../../core/state/review-state.ts'
import { historyState, pageState } from '../../../core/state/state.ts'
import { markViewed, viewedState } from '../../../core/viewed.ts'
import {
  currentStep,
  followStep,
  stepLine,
  type Tour,
  tourState,
  walkKey,
  walkSteps,
} from '../../../core/walk-model.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { nodeById, openFileAt, setSelectionPath } from '../../../review/model/selection.ts'
import { kindOf, walkState, walkWriting } from './state.ts'

/** The step for which the selection was made. */
let shownStep: WalkStep | undefined

/** Closes everything else in the pane, so that it shows the walkthrough. */
export function clearPane(): void {
  Object.assign(reviewState, { agentTab: false, issueSel: null, fileGroup: null, homeFilter: null })
  walkState.tourMore = false
}

/** Opens a step of the walkthrough. 0 is the introduction, and the end is after the last step. */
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
  // Mark the file as viewed before it is opened. Otherwise, it would only show what is new since the last view.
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

/** Moves the shown step after an edit, like the other steps. */
export function followShownStep(moves: Moves): void {
  shownStep &&= followStep(shownStep, moves)
}

/** Whether the current step is still at the place for which the selection was made. */
export function isStepShown(): boolean {
  const step = currentStep()
  return step?.file === shownStep?.file && `${step?.hunks}` === `${shownStep?.hunks}`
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
/** In pixels. A block that starts this close above the mark is scrolled into view with it. */
const NEAR = 120

/** Scrolls the mark of the current step below the header, with the block right above it. */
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

/** Opens the next (1) or previous (-1) step in another file. */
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
