import type { LayoutPrefs } from './prefs.ts'

/** As long as nobody has sized the panel, it leaves at least this much room to the map and the gutters. */
const MAP_ROOM = 600
const GUTTERS = 12
/** With less than this, the map only gets in the way. */
const LEAST_MAP = 80
const LEAST_DRAWN_PANEL = 320
/** The smallest width that a person can give the panel. */
export const MIN_PANEL_W = 400

export const isOverlay = (window: number) => window < 1100
export const isDrawer = (window: number) => window < 960

export interface Sizes {
  /** The sidebar slides over the page. */
  overlay: boolean
  /** So does the panel. */
  drawer: boolean
  /** Widths in the page's grid. */
  nav: number
  side: number
  mapGone: boolean
}

/** Where everything goes in a window of this width. */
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
  const width =
    wanted === undefined
      ? Math.min(usualPanelWidth(window), room - MAP_ROOM)
      : Math.min(Math.max(wanted, MIN_PANEL_W), room)
  return Math.max(LEAST_DRAWN_PANEL, width)
}

function usualPanelWidth(window: number): number {
  if (window >= 1728) return 520
  if (window >= 1440) return 480
  return window >= 1280 ? 440 : MIN_PANEL_W
}

/** The widest that the panel can be made. */
export function paneRoom(window: number, prefs: LayoutPrefs): number {
  return window - navWidth(window, prefs) - GUTTERS
}
