import { createHash } from 'node:crypto'
import { createReadStream, existsSync, mkdirSync } from 'node:fs'
import { copyFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { besideOf, writeWhole } from '../files/whole-file.ts'
import { home } from './home.ts'

// Files named by what they hold are written once: a copy cut short would stay under the whole file's name for ever, so each
// is written beside and moved.

/** Keeps the bytes in the folder under a name that stands for them, unless they are there; gives the file. */
export function keepBytes(folder: string, name: string, bytes: Uint8Array): string {
  const file = join(folder, name)
  if (existsSync(file)) return file
  mkdirSync(folder, { recursive: true })
  writeWhole(file, bytes)
  return file
}

/** Keeps a copy of a file, however large, in the folder under the name that `nameOf` makes of its SHA-256; gives the copy. */
export async function keepFile(folder: string, source: string, nameOf: (sha256: string) => string): Promise<string> {
  mkdirSync(folder, { recursive: true })
  const beside = besideOf(join(folder, 'copy'))
  try {
    await copyFile(source, beside)
    // Of the copy: the source may still be growing.
    const hash = createHash('sha256')
    await pipeline(createReadStream(beside, { highWaterMark: 1024 * 1024 }), hash)
    const file = join(folder, nameOf(hash.digest('hex')))
    if (!existsSync(file)) await rename(beside, file)
    return file
  } finally {
    await rm(beside, { force: true })
  }
}

/** Keeps a file's content among the state folder's snapshots, and gives the SHA-1 it is found under. */
export function keepSnapshot(bytes: Uint8Array): string {
  const hash = createHash('sha1').update(bytes).digest('hex')
  keepBytes(home('snapshots'), hash, bytes)
  return hash
}
