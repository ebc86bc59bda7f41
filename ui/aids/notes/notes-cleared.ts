import type { Comment } from '../../../common/records/comments.ts'
import { readJson, writeJson } from '../../core/state/storage.ts'

const keyOf = (changeId: string) => `quillmap-notes-cleared-${changeId}`

/** Ids of sent notes that the user has hidden in the tray and on the page. Their comments still exist. */
export const clearedNotes = (changeId: string): ReadonlySet<string> => new Set(readJson<string[]>(keyOf(changeId), []))

/** Returns false if this couldn't be saved. */
export const clearNotes = (changeId: string, ids: readonly string[]): boolean =>
  writeJson(keyOf(changeId), [...new Set([...clearedNotes(changeId), ...ids])])

export const isCleared = ({ id, source }: Comment, cleared: ReadonlySet<string>): boolean =>
  cleared.has(id) || (source?.kind === 'page' && cleared.has(source.batch))
