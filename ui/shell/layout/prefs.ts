import { readJson, writeJson } from '../../core/state/storage.ts'

const KEY = 'quillmap-layout'
const VERSION = 4

/** The user's settings. Missing ones depend on the window's size. */
export interface LayoutPrefs {
  /** The widths of the sidebar and the panel, in pixels. */
  nav?: number
  side?: number
  navCollapsed?: boolean
  sideCollapsed?: boolean
  headCollapsed?: boolean
  v?: number
  /** The header's height, which earlier versions stored. */
  head?: unknown
}

export const layoutPrefs: LayoutPrefs = {}

export function readLayoutPrefs(): void {
  const stored = readJson<LayoutPrefs>(KEY, {})
  Object.assign(layoutPrefs, upgraded(stored))
  if (stored.v !== VERSION) saveLayoutPrefs()
}

export function saveLayoutPrefs(): void {
  writeJson(KEY, layoutPrefs)
}

/** Removes widths that earlier versions measured differently. */
export function upgraded(prefs: LayoutPrefs): LayoutPrefs {
  if (prefs.v === VERSION) return prefs
  const { side: _, nav, ...rest } = prefs
  return { ...rest, ...((prefs.v ?? 0) >= 3 && nav !== undefined && { nav }), v: VERSION }
}
