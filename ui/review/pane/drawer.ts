import { isOpen, type Layer } from '../../core/layers/layers.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { pageState } from '../../core/state/state.ts'

/**
 * In a narrow window, the pane covers the map while something is selected, or while the user has opened the pane
 * itself.
 */
export const drawer: Layer = {
  el: () => document.querySelector('.panel-drawer aside'),
  button: '#stats [data-section]',
  cascade: true,
  draw: placeDrawer,
}

/** Shows or hides the pane. Call this when the selection or the window's width has changed. */
export function placeDrawer(): void {
  const { classList } = document.body
  const wanted = pageState.selectedPath.length > 0 || reviewState.issueSel !== null || isOpen(drawer)
  classList.toggle('drawer-open', classList.contains('panel-drawer') && wanted)
}
