import { pageState } from '../../../core/state/state.ts'
import { readJson, writeJson } from '../../../core/state/storage.ts'

const KEY = 'quillmap-side'

/** The division of the sidebar between the changes and the files. */
export interface SidePrefs {
  /** The share of the changes, from 0 to 1. By default, they take the height that they need. */
  frac?: number
  /** Whether a section is folded to its heading; never both. */
  chgClosed?: boolean
  filesClosed?: boolean
}

export const sidePrefs: SidePrefs = {}

export function readSidePrefs(): void {
  Object.assign(sidePrefs, readJson(KEY, {}))
}

export function saveSidePrefs(): void {
  writeJson(KEY, sidePrefs)
}

/** Whether a change is open whose files can be listed. */
export function filesShown(): boolean {
  const { analysis, openId } = pageState
  return analysis !== null && openId !== null && openId !== 'atlas'
}

/** Returns which sections are folded. Without files, the changes never are. */
export function foldedSections(): { changes: boolean; files: boolean } {
  const { chgClosed, filesClosed } = sidePrefs
  return { changes: filesShown() && Boolean(chgClosed), files: Boolean(filesClosed) }
}
