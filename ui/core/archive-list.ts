import { engineUrl } from '../../common/engine-api.ts'
import type { ArchiveEntry } from '../../common/records/work.ts'
import { pageId } from './engine/attention.ts'
import { saveMarks } from './engine/save-marks.ts'
import { redraw } from './state/redraw.ts'
import { archivedChanges, exportedPage } from './state/state.ts'
import { readJson, writeJson } from './state/storage.ts'

type ArchiveList = Record<string, ArchiveEntry>

/** Storage key of saved pages, and of live pages before the engine stored the list. */
const KEY = 'quillmap-archived'

let isKnown = false

/** The engine's list, as last loaded or saved. */
let saved: ReadonlyMap<string, ArchiveEntry> = new Map()

/**
 * Makes the page accept the next list from the engine. Call this after a lost connection, when another page may have changed
 * the list.
 */
export function forgetArchiveList(): void {
  isKnown = false
}

/** Loads the archive from the first reply of the engine. Later replies are ignored, because the page's own list is newer. */
export function takeArchiveList(archived: ArchiveList): void {
  if (isKnown) return
  archivedChanges.clear()
  isKnown = true
  const isEmpty = Object.keys(archived ?? {}).length === 0
  const list = isEmpty ? readJson<ArchiveList>(KEY, {}) : archived
  for (const [id, entry] of Object.entries(list)) archivedChanges.set(id, entry)
  saved = new Map(Object.entries(archived ?? {}))
  if (exportedPage) return
  if (isEmpty && archivedChanges.size) void storeArchiveList()
  writeJson(KEY, undefined)
}

export async function storeArchiveList(): Promise<void> {
  const archived = Object.fromEntries(archivedChanges)
  if (exportedPage) {
    writeJson(KEY, archived)
    return
  }
  const before = saved
  const now = new Map(archivedChanges)
  saved = now
  const changed = [...new Set([...before.keys(), ...now.keys()])].filter((id) => now.get(id) !== before.get(id))
  const again = () => {
    for (const id of changed) {
      const entry = now.get(id)
      if (entry) archivedChanges.set(id, entry)
      else archivedChanges.delete(id)
    }
    void storeArchiveList()
    redraw('list')
  }
  await saveMarks(engineUrl('POST /api/archive'), { archived, changed, page: pageId }, { again })
}
