import { isOpen, type Layer } from '../../core/layers/layers.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { pageState } from '../../core/state/state.ts'

/** In a narrow window the pane lies over the map: with what is selected, or for as long as it is asked for itself. */
export const drawer: Layer = {
  el: () => document.querySelector('.panel-drawer aside'),
  button: '#stats [data-section]',
  cascade: true,
  draw: placeDrawer,
}

/** Shows or hides it. Call it when something was selected, and when the window has another width. */
export function placeDrawer(): void {
  const { classList } = document.body
  const wanted = pageState.selectedPath.length > 0 || reviewState.issueSel !== null || isOpen(drawer)
  classList.toggle('drawer-open', classList.contains('panel-drawer') && wanted)
}
