import { randomUUID } from 'node:crypto'
import { chmodSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'

/**
 * Makes this the file's content in one step, so that nobody ever reads half of it; a link there is replaced, not followed.
 * Without a mode the file keeps the one it has. The new content is prepared in `draft`, beside the file; `beforeMove` may
 * still refuse by throwing.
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
    // The mode given on creation is narrowed by the process's mask.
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

/** A name of its own for a file that is to take the place of this one. */
export function besideOf(file: string): string {
  return `${file}.${randomUUID()}.tmp`
}
