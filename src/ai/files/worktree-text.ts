import { isSecretFile } from '../../base/secrets.ts'
import { readWorkingStart, workingFile } from '../../git/files/working-files.ts'

const HEAD_BYTES = 2000
const MAX_TEXT = 400_000
// The most bytes that UTF-8 needs for a character of a string.
const MOST_BYTES = 3

export const headOf = (worktree: string, path: string): string => read(worktree, path, HEAD_BYTES)

/**
 * Returns a file's text, or '' if it can't be read, is outside the worktree or may contain secrets, even behind a
 * symlink. AI texts must read worktrees only with this module, and hide secrets with `hideInPlace`.
 */
export function readText(worktree: string, path: string): string {
  const text = read(worktree, path, MAX_TEXT * MOST_BYTES)
  if (text.length <= MAX_TEXT) return text
  // Don't cut inside a word: half a key wouldn't be recognized as a secret.
  return text.slice(0, Math.max(text.lastIndexOf(' ', MAX_TEXT), text.lastIndexOf('\n', MAX_TEXT), 0))
}

function read(worktree: string, path: string, bytes: number): string {
  if (!worktree || isSecretFile(path)) return ''
  const file = workingFile(worktree, path)
  return file && !isSecretFile(file) ? readWorkingStart(worktree, path, bytes) : ''
}
