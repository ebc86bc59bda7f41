import { randomUUID } from 'node:crypto'
import { chmodSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'

/**
 * Replaces a file atomically; a symbolic link is replaced, not followed. By default, the file keeps its mode. `draft`
 * is the temporary file, in the same folder. `beforeMove` may throw to cancel.
 */
export function writeWhole(
  file: string,
  content: string | Uint8Array,
  mode?: number,
  { draft: beside = besideOf(file), beforeMove }: { draft?: string; beforeMove?: () => void } = {},
): void {
  const known = statSync(file, { throwIfNoEntry: false })
  const wanted = mode ?? (known && known.mode & 0o777)
  try {
    writeFileSync(beside, content, { flag: 'wx', mode: wanted })
    // The process's umask restricts the mode given on creation.
    if (wanted !== undefined) chmodSync(beside, wanted)
    beforeMove?.()
    renameSync(beside, file)
  } catch (error) {
    try {
      rmSync(beside, { force: true })
    } catch {}
    throw error
  }
}

/** Returns a unique name for a temporary file in the same folder. */
export function besideOf(file: string): string {
  return `${file}.${randomUUID()}.tmp`
}
