import type { ArchiveEntry } from '../../common/records/work.ts'
import { toast } from '../kit/toast.ts'
import { pageId } from './engine/attention.ts'
import { postJson } from './engine/requests.ts'
import { archivedChanges, exportedPage } from './state/state.ts'
import { readJson, writeJson } from './state/storage.ts'

type ArchiveList = Record<string, ArchiveEntry>

/** Where a saved page keeps the list, and older live pages did. */
const KEY = 'quillmap-archived'

let isKnown = false

/** Has the next list taken: another page may have changed it while this one heard nothing. */
export function forgetArchiveList(): void {
  isKnown = false
}

/** Takes the first list of archived changes that comes, and no later one: from then on the page has the latest itself. */
export function takeArchiveList(archived: ArchiveList): void {
  if (isKnown) return
  archivedChanges.clear()
  isKnown = true
  const isEmpty = Object.keys(archived ?? {}).length === 0
  const list = isEmpty ? readJson<ArchiveList>(KEY, {}) : archived
  for (const [id, entry] of Object.entries(list)) archivedChanges.set(id, entry)
  if (exportedPage) return
  if (isEmpty && archivedChanges.size) void storeArchiveList()
  writeJson(KEY, undefined)
}

export async function storeArchiveList(): Promise<void> {
  const archived = Object.fromEntries(archivedChanges)
  if (exportedPage) writeJson(KEY, archived)
  else if (!(await postJson('/api/archive', { archived, page: pageId })).ok) toast("Couldn't save the archive list")
}
