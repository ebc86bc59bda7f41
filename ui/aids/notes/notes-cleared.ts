import type { Comment } from '../../../common/records/comments.ts'
import { readJson, writeJson } from '../../core/state/storage.ts'

const keyOf = (changeId: string) => `quillmap-notes-cleared-${changeId}`

/** The sent notes that the reviewer took off the tray and the page. The comments themselves stay. */
export const clearedNotes = (changeId: string): ReadonlySet<string> => new Set(readJson<string[]>(keyOf(changeId), []))

/** False when that could not be kept. */
export const clearNotes = (changeId: string, ids: readonly string[]): boolean =>
  writeJson(keyOf(changeId), [...new Set([...clearedNotes(changeId), ...ids])])

export const isCleared = ({ id, source }: Comment, cleared: ReadonlySet<string>): boolean =>
  cleared.has(id) || (source?.kind === 'page' && cleared.has(source.batch))
