import { isSecretFile } from '../../base/secrets.ts'
import { readWorkingStart, workingFile } from '../../git/files/working-files.ts'

const HEAD_BYTES = 2000
const MAX_TEXT = 400_000
// As UTF-8, none of our characters takes more.
const MOST_BYTES = 3

/** A file's first 2,000 bytes, however long it is. */
export const headOf = (worktree: string, path: string): string => read(worktree, path, HEAD_BYTES)

/**
 * A file's text, up to its first 400,000 characters: the one way in which AI texts read a worktree. '' without a worktree, for
 * a file that can't be read or lies outside, and for one that can hold secrets, also behind a link of another name. What a
 * model is shown of it goes through `hideInPlace` first.
 */
export function readText(worktree: string, path: string): string {
  const text = read(worktree, path, MAX_TEXT * MOST_BYTES)
  if (text.length <= MAX_TEXT) return text
  // Not in the middle of a word: half a key no longer looks like one.
  return text.slice(0, Math.max(text.lastIndexOf(' ', MAX_TEXT), text.lastIndexOf('\n', MAX_TEXT), 0))
}

function read(worktree: string, path: string, bytes: number): string {
  if (!worktree || isSecretFile(path)) return ''
  const file = workingFile(worktree, path)
  return file && !isSecretFile(file) ? readWorkingStart(worktree, path, bytes) : ''
}
