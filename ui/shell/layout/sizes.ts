import type { LayoutPrefs } from './prefs.ts'

/** In pixels. A panel that the user hasn't resized leaves at least this width to the map. */
const MAP_ROOM = 600
const GUTTERS = 12
/** A narrower map is hidden. */
const LEAST_MAP = 80
const LEAST_DRAWN_PANEL = 320
/** The smallest width that the user can set for the panel, unless it's smaller by default. */
const MIN_PANEL_W = 400

export const isOverlay = (window: number) => window < 1100
export const isDrawer = (window: number) => window < 960

export interface Sizes {
  /** Whether the sidebar slides over the page. */
  overlay: boolean
  /** Whether the panel slides over the page. */
  drawer: boolean
  /** Widths in the page's grid, in pixels. 0 if the region is hidden or slides over the page. */
  nav: number
  side: number
  mapGone: boolean
}

/** Returns the sizes of the page's regions for a window of this width. */
export function sizesIn(window: number, prefs: LayoutPrefs, fullScreen: boolean): Sizes {
  const overlay = isOverlay(window)
  const drawer = isDrawer(window)
  const nav = fullScreen ? 0 : navWidth(window, prefs)
  const side = drawer || prefs.sideCollapsed ? 0 : panelWidth(window, window - nav - GUTTERS, prefs.side)
  const mapGone = !drawer && !fullScreen && side > 0 && window - nav - side - GUTTERS < LEAST_MAP
  return { overlay, drawer, nav, side, mapGone }
}

function navWidth(window: number, { nav, navCollapsed }: LayoutPrefs): number {
  if (isOverlay(window) || navCollapsed) return 0
  return nav === undefined ? (window >= 1440 ? 272 : 244) : Math.min(nav, window / 2)
}

function panelWidth(window: number, room: number, wanted: number | undefined): number {
  const usual = usualPanelWidth(window, room)
  if (wanted === undefined) return usual
  return Math.max(LEAST_DRAWN_PANEL, Math.min(Math.max(wanted, Math.min(MIN_PANEL_W, usual)), room))
}

function usualPanelWidth(window: number, room: number): number {
  return Math.max(LEAST_DRAWN_PANEL, Math.min(roomyPanelWidth(window), room - MAP_ROOM))
}

function roomyPanelWidth(window: number): number {
  if (window >= 1728) return 520
  if (window >= 1440) return 480
  return window >= 1280 ? 440 : MIN_PANEL_W
}

/** Returns the possible width of the panel that is closest to this one. */
export function possiblePanelWidth(window: number, prefs: LayoutPrefs, wanted: number): number {
  return panelWidth(window, window - navWidth(window, prefs) - GUTTERS, wanted)
}
