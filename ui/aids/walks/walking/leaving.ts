import { renderAll } from '../../../core/state/redraw.ts'
import { reviewState } from '../../../core/state/review-state.ts'
import { pageState } from '../../../core/state/state.ts'
import { tourState } from '../../../core/walk-model.ts'
import { walkState } from './state.ts'
import { drawPane } from './walk-loader.ts'

/** Leaves the walkthrough, and stays on the file that it was at. */
export function leaveWalkthrough(): void {
  if (!tourState.tour) return
  closeTour()
  if (pageState.selectedId) pageState.tab = 'code'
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

/** Leaves it, but for the part of the change that the map is narrowed to. */
export function dropTour(): void {
  tourState.tour = null
  walkState.tourMore = false
}
