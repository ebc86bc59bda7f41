import { blobText } from '../../git/files/texts-at.ts'
import { readWorking } from '../../git/files/working-files.ts'

// Larger files count as data, whatever their names are.
const MAX_BYTES = 3 * 1024 * 1024

/** Whether a text is too long to be read as code. */
export const isData = (text: string): boolean => text.length > MAX_BYTES / 3 && Buffer.byteLength(text) > MAX_BYTES

/** Returns the text of a file in the worktree; '' if it is too large. */
export const readSource = (repo: string, path: string): string => readWorking(repo, path, MAX_BYTES)

/**
 * Returns a function that reads the files of a worktree. `texts` takes precedence over the files on disk. Files are
 * added to it until `room` characters are used up, because several steps read the same ones. Files with a known blob
 * are read from there.
 */
export function keepingTexts(
  repo: string,
  texts: Map<string, string>,
  room: number,
  blobAt: (path: string) => string | undefined,
): (path: string) => string {
  let left = room
  const read = (path: string) => {
    const blob = blobAt(path)
    const text = blob && blobText(repo, path, blob)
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
