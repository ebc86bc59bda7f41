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
 * Gives the pane the whole window, with the strip on top of it, or the map its place back. Only a change has a pane, so
 * that without one the page is as usual.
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
  // What hangs under it goes along.
  redraw('strip')
  redraw('toolbar')
  redraw('map')
}
