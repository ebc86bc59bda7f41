import type { LayoutPrefs } from './prefs.ts'
import { possiblePanelWidth } from './sizes.ts'

/** In pixels. Dragging a region below this width hides it. */
const LEAST_NAV = 120
const LEAST_SIDE = 140
/** In pixels. Dragging the header's edge above this height hides the header. */
const LEAST_HEAD = 64

/** Returns the preferences after the sidebar's gutter was moved to this width. */
export function withNav(prefs: LayoutPrefs, width: number, window: number): LayoutPrefs {
  if (width < LEAST_NAV) return { ...prefs, navCollapsed: true }
  return { ...prefs, navCollapsed: undefined, nav: Math.round(Math.min(width, window / 2)) }
}

export function withSide(prefs: LayoutPrefs, width: number, window: number): LayoutPrefs {
  if (width < LEAST_SIDE) return { ...prefs, sideCollapsed: true }
  return { ...prefs, sideCollapsed: undefined, side: Math.round(possiblePanelWidth(window, prefs, width)) }
}

/** The header is either shown or hidden, depending on the height to which its edge was dragged. */
export function withHead(prefs: LayoutPrefs, height: number): LayoutPrefs {
  return { ...prefs, headCollapsed: height < LEAST_HEAD || undefined, head: undefined }
}
