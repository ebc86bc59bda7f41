import { readJson, writeJson } from '../../core/state/storage.ts'

const STORED = 'quillmap-recent'
const MOST = 20

let recent: readonly string[] | undefined

/** Ids of the palette's items that were used last, the newest first. */
export function recentItems(): readonly string[] {
  recent ??= readJson<string[]>(STORED, [])
  return recent
}

/** Puts an item first among the recent ones: "c:" and a change's id, "f:", its id, ":" and a path, and the like. */
export function rememberRecent(id: string): void {
  // Told with each drawing of the page.
  if (recentItems()[0] === id) return
  recent = [id, ...recentItems().filter((other) => other !== id)].slice(0, MOST)
  writeJson(STORED, recent)
}
