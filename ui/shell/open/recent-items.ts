import { readJson, writeJson } from '../../core/state/storage.ts'

const STORED = 'quillmap-recent'
const MOST = 20

let recent: readonly string[] | undefined

/** Returns the ids of the palette's recent items, the newest first. */
export function recentItems(): readonly string[] {
  recent ??= readJson<string[]>(STORED, [])
  return recent
}

/** Moves an item to the top of the recent ones. Ids look like "c:<change id>" or "f:<change id>:<path>". */
export function rememberRecent(id: string): void {
  // This is called whenever the page is drawn.
  if (recentItems()[0] === id) return
  recent = [id, ...recentItems().filter((other) => other !== id)].slice(0, MOST)
  writeJson(STORED, recent)
}
