import { join } from 'node:path'
import { isSettled, statsOf } from '../../base/files/file-state.ts'
import { blobText, storedText } from '../../git/files/texts-at.ts'
import { readWorking } from '../../git/files/working-files.ts'

// Larger files count as data, whatever their names are.
const MAX_BYTES = 3 * 1024 * 1024

/** Whether a text is too long to be read as code. */
export const isData = (text: string): boolean => text.length > MAX_BYTES / 3 && Buffer.byteLength(text) > MAX_BYTES

/** Returns the text of a file in the worktree; '' if it is too large. */
export const readSource = (repo: string, path: string): string => readWorking(repo, path, MAX_BYTES)

interface Texts {
  /** In characters. */
  room: number
  /** Returns the blob id of an unchanged file. */
  blobAt(path: string): string | undefined
  /** When the changed files were listed, in milliseconds. Files that were edited later still count as unchanged. */
  since: number
}

/**
 * Returns a function that reads the files of a worktree. `texts` takes precedence over the files on disk. Files are
 * added to it until the room is used up, because several steps read the same ones.
 */
export function keepingTexts(
  repo: string,
  texts: Map<string, string>,
  { room, blobAt, since }: Texts,
): (path: string) => string {
  let left = room
  const isEdited = (path: string) => {
    const stats = statsOf(join(repo, path))
    return !stats || !isSettled(stats.ctimeNs, since)
  }
  const read = (path: string) => {
    const blob = blobAt(path)
    // Without an edit, the text differs from the blob if git converts it, for example its line breaks.
    const text = blob && (blobText(repo, path, blob) ?? (isEdited(path) ? storedText(repo, path, blob) : undefined))
    return text === undefined ? readSource(repo, path) : isData(text) ? '' : text
  }
  return (path) => {
    const known = texts.get(path)
    if (known !== undefined) return known
    const text = read(path)
    left -= text.length
    if (left >= 0) texts.set(path, text)
    return text
  }
}
