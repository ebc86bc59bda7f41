import { readJson, writeJson } from '../../core/state/storage.ts'

const KEY = 'quillmap-layout'
const VERSION = 4

/** What the person set; what is unset follows the window. */
export interface LayoutPrefs {
  /** Widths of the sidebar and the panel, in pixels. */
  nav?: number
  side?: number
  navCollapsed?: boolean
  sideCollapsed?: boolean
  headCollapsed?: boolean
  v?: number
  /** The header's height, which could once be set. */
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

/** Widths were counted differently in earlier versions. */
export function upgraded(prefs: LayoutPrefs): LayoutPrefs {
  if (prefs.v === VERSION) return prefs
  const { side: _, nav, ...rest } = prefs
  return { ...rest, ...((prefs.v ?? 0) >= 3 && nav !== undefined && { nav }), v: VERSION }
}
