import { blobText } from '../../git/files/texts-at.ts'
import { readWorking } from '../../git/files/working-files.ts'

// Beyond this a file is data, whatever its name says.
const MAX_BYTES = 3 * 1024 * 1024

/** Whether a text is too long to be read as code. */
export const isData = (text: string): boolean => text.length > MAX_BYTES / 3 && Buffer.byteLength(text) > MAX_BYTES

/** The text of a file of the worktree that is read without being part of a change; '' for a huge one. */
export const readSource = (repo: string, path: string): string => readWorking(repo, path, MAX_BYTES)

/**
 * Gives the texts of a worktree's files; those in `texts` count for more than what is there. Several steps read the same
 * files, so the first ones read are added, as many characters of them as there is room for. Files that are as in a blob may
 * be known by that.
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
