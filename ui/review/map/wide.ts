import { currentChange } from '../../core/change/changes.ts'
import { redraw } from '../../core/state/redraw.ts'
import { wideMode } from '../../core/state/review-state.ts'
import { byId } from '../../kit/markup/elements.ts'

export function toggleWide(): void {
  if (!currentChange()) return
  wideMode.on = !wideMode.on
  applyWide()
  redraw('pane')
}

/**
 * Shows the pane in full screen, with the strip above it, or restores the map. Without an open change there is no pane,
 * so the page keeps its normal layout.
 */
export function applyWide(): void {
  const on = wideMode.on && currentChange() !== undefined
  const { classList } = document.body
  if (classList.contains('wide') === on) return
  classList.toggle('wide', on)
  const home = document.querySelector(on ? 'aside' : '.mapwrap')
  const strip = byId('story')
  if (home && strip.parentElement !== home) home.prepend(strip)
  redraw('layout')
  // Popovers below the strip have to move with it.
  redraw('strip')
  redraw('toolbar')
  redraw('map')
}
