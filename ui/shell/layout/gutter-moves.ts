import type { LayoutPrefs } from './prefs.ts'
import { MIN_PANEL_W, paneRoom } from './sizes.ts'

/** Dragged narrower than this, a region goes away. */
const LEAST_NAV = 120
const LEAST_SIDE = 140
/** Dragged higher than this under its top, so does the header. */
const LEAST_HEAD = 64

/** The sidebar's width as its gutter sets it. */
export function withNav(prefs: LayoutPrefs, width: number, window: number): LayoutPrefs {
  if (width < LEAST_NAV) return { ...prefs, navCollapsed: true }
  return { ...prefs, navCollapsed: undefined, nav: Math.round(Math.min(width, window / 2)) }
}

export function withSide(prefs: LayoutPrefs, width: number, window: number): LayoutPrefs {
  if (width < LEAST_SIDE) return { ...prefs, sideCollapsed: true }
  const side = Math.round(Math.min(Math.max(width, MIN_PANEL_W), paneRoom(window, prefs)))
  return { ...prefs, sideCollapsed: undefined, side }
}

/** The header has two sizes: whole, and folded. `height` is where its edge was dragged to. */
export function withHead(prefs: LayoutPrefs, height: number): LayoutPrefs {
  return { ...prefs, headCollapsed: height < LEAST_HEAD || undefined, head: undefined }
}

/** What a key on the sidebar's gutter starts from. */
export function navFrom({ nav, navCollapsed }: LayoutPrefs, window: number): number {
  if (navCollapsed) return 0
  return nav ?? (window >= 1440 ? 260 : 232)
}

export function sideFrom({ side, sideCollapsed }: LayoutPrefs): number {
  return sideCollapsed ? 0 : (side ?? 480)
}
