import { pageState } from '../../../core/state/state.ts'
import { readJson, writeJson } from '../../../core/state/storage.ts'

const KEY = 'quillmap-side'

/** How the changes and the files share the sidebar. */
export interface SidePrefs {
  /** The changes' share of the room; unset: as much as they need. */
  frac?: number
  /** Folded to their headings; never both. */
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

/** There is a change whose files can be listed. */
export function filesShown(): boolean {
  const { analysis, openId } = pageState
  return analysis !== null && openId !== null && openId !== 'atlas'
}

/** What of the two is folded now. The changes can't be while they are alone. */
export function foldedSections(): { changes: boolean; files: boolean } {
  const { chgClosed, filesClosed } = sidePrefs
  return { changes: filesShown() && Boolean(chgClosed), files: Boolean(filesClosed) }
}
