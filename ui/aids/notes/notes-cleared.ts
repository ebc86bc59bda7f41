import type { Comment } from '../../../common/records/comments.ts'
import { readJson, writeJson } from '../../core/state/storage.ts'

const keyOf = (change: string) => `quillmap-notes-cleared-${change}`

/** The sent notes that the reviewer took off the tray and the page. The comments themselves stay. */
export const clearedNotes = (change: string): ReadonlySet<string> => new Set(readJson<string[]>(keyOf(change), []))

/** False when that could not be kept. */
export const clearNotes = (change: string, ids: readonly string[]): boolean =>
  writeJson(keyOf(change), [...new Set([...clearedNotes(change), ...ids])])

export const isCleared = ({ id, source }: Comment, cleared: ReadonlySet<string>): boolean =>
  cleared.has(id) || (source?.kind === 'page' && cleared.has(source.batch))
