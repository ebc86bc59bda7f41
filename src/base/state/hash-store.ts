import { createHash } from 'node:crypto'
import { createReadStream, existsSync, mkdirSync } from 'node:fs'
import { copyFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { besideOf, writeWhole } from '../files/whole-file.ts'
import { home } from './home.ts'

// A partial file would stay forever, because files named by their hash are never rewritten. So rename them into place.

/** `name` must be derived from the content. Returns the path. */
export function keepBytes(folder: string, name: string, bytes: Uint8Array): string {
  const file = join(folder, name)
  if (existsSync(file)) return file
  mkdirSync(folder, { recursive: true })
  writeWhole(file, bytes)
  return file
}

/** `nameOf` derives the name of the copy from its SHA-256. Returns the path. */
export async function keepFile(folder: string, source: string, nameOf: (sha256: string) => string): Promise<string> {
  mkdirSync(folder, { recursive: true })
  const beside = besideOf(join(folder, 'copy'))
  try {
    await copyFile(source, beside)
    // Hash the copy: the source may still be growing.
    const hash = createHash('sha256')
    await pipeline(createReadStream(beside, { highWaterMark: 1024 * 1024 }), hash)
    const file = join(folder, nameOf(hash.digest('hex')))
    if (!existsSync(file)) await rename(beside, file)
    return file
  } finally {
    await rm(beside, { force: true })
  }
}

/** Returns the SHA-1, which is the name of the snapshot. */
export function keepSnapshot(bytes: Uint8Array): string {
  const hash = createHash('sha1').update(bytes).digest('hex')
  keepBytes(home('snapshots'), hash, bytes)
  return hash
}
