import { randomUUID } from 'node:crypto'
import { renameSync, rmSync, writeFileSync } from 'node:fs'

/** Makes this the file's content in one step, so that nobody ever reads half of it; a link there is replaced, not followed. */
export function writeWhole(file: string, content: string | Uint8Array): void {
  const beside = besideOf(file)
  try {
    writeFileSync(beside, content, { flag: 'wx' })
    renameSync(beside, file)
  } catch (error) {
    rmSync(beside, { force: true })
    throw error
  }
}

/** A name of its own for a file that is to take the place of this one. */
export function besideOf(file: string): string {
  return `${file}.${randomUUID()}.tmp`
}
