import { renderAll } from '../../../core/state/redraw.ts'
import { reviewState } from '../../../core/state/review-state.ts'
import { pageState } from '../../../core/state/state.ts'
import { tourState } from '../../../core/walk-model.ts'
import { walkState } from './state.ts'
import { drawPane } from './walk-loader.ts'

/** Closes the walkthrough, but keeps its file open. */
export function leaveWalkthrough(): void {
  if (!tourState.tour) return
  closeTour()
  if (pageState.selectedId) pageState.tab = 'code'
  renderAll()
}

/** Collapses the text of the step if it was expanded. Otherwise, closes the walkthrough. */
export function closeStep(): void {
  if (!walkState.tourMore) {
    leaveWalkthrough()
    return
  }
  walkState.tourMore = false
  drawPane()
}

/** The caller has to redraw the page. */
export function closeTour(): void {
  dropTour()
  reviewState.chapter = null
}

/** Like `closeTour`, but the map still shows only the current part. */
export function dropTour(): void {
  tourState.tour = null
  walkState.tourMore = false
}
