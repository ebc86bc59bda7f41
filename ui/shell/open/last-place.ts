import { type PanelTab, pageState } from '../../core/state/state.ts'
import { readJson, writeJson } from '../../core/state/storage.ts'

const KEY = 'quillmap-place'

export interface LastPlace {
  /** The change id, or "atlas". */
  cur: string
  path: string[]
  tab: PanelTab
}

/** Stores what is open, for a reload of the page. Each browser tab has its own storage. */
export function keepPlace(): void {
  const { openId, selectedPath, tab } = pageState
  writeJson(KEY, { cur: openId, path: selectedPath, tab }, 'sessionStorage')
}

export function lastPlace(): Partial<LastPlace> {
  return readJson<Partial<LastPlace>>(KEY, {}, 'sessionStorage')
}
