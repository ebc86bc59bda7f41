import { redraw } from '../../../core/state/redraw.ts'
import { reviewState } from '../../../core/state/review-state.ts'
import { pageState } from '../../../core/state/state.ts'
import {
  currentStep,
  currentWalkthrough,
  onSplitOverview,
  type Tour,
  tourState,
  walkKey,
  walkSteps,
} from '../../../core/walk-model.ts'
import { codeFileOf, nodeById, selectedNode } from '../../../review/model/selection.ts'
import { dropTour } from './leaving.ts'
import { isShown, walkState } from './state.ts'
import { goToStep, isStepShown } from './steps.ts'
import { drawPane, followWalk } from './walk-loader.ts'

/** Loads a walkthrough, and updates the open one while it is being written. `go` starts the writing. */
export function followTour(tour: Tour, wishes: { go?: boolean } = {}): Promise<void> {
  return followWalk(tour, wishes, () => takeAnswer(walkKey(tour)))
}

function takeAnswer(key: string): void {
  const { tour } = tourState
  // The overview also shows the state of the walkthrough. Users who have left it must not be taken back.
  if (!tour || !isShown(key) || !selectionOnStep(tour)) {
    drawPane()
    return
  }
  const count = walkSteps().length
  if (walkState.startWhenWritten && count > 0) {
    walkState.startWhenWritten = false
    goToStep(tour.step >= 1 && tour.step <= count ? tour.step : 1)
  } else if (isStepShown()) {
    redraw('map')
    drawPane()
  } else goToStep(tour.step, false)
}

/**
 * Closes the walkthrough if the user has selected something else, and reloads it after a new analysis. Must run before
 * the views that show it are drawn.
 */
export function checkTour(): void {
  const { tour } = tourState
  if (!tour) return
  if (!selectionOnStep(tour)) dropTour()
  else if (walkState.readBeside !== pageState.analysis && !onSplitOverview()) {
    walkState.readBeside = pageState.analysis
    void followTour(tour)
  }
}

function selectionOnStep({ at, sub }: Tour): boolean {
  if (at !== pageState.openId || reviewState.issueSel !== null || reviewState.agentTab) return false
  const step = currentStep()
  const node = selectedNode()
  if (!step) return sub !== undefined || !node
  if (sub && !nodeById(`file:${step.file}`)) return true
  return node !== undefined && codeFileOf(node) === step.file
}

/** Loads the walkthrough of a whole change before it is opened. */
export async function prefetchWalkthrough(changeId: string): Promise<void> {
  if (!currentWalkthrough()) await followTour({ at: changeId, step: 0 })
}
