import { createHash } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { unchangedBlobs } from '../../git/blobs.ts'
import { readWorking } from '../../git/files.ts'
import { declaredNames } from './packages.ts'

const KEPT = 50_000

// What files declare, by the blob or by the place, size and time of the file; the latest used stand last. The names of a
// file are one text: names cut out of it would each keep the whole file in memory.
const known = new Map<string, string>()

/** Tells what the Go files of a worktree declare, and reads only those that are new since the last time. */
export function declarationsIn(root: string): (path: string) => readonly string[] {
  const blobs = unchangedBlobs(root, ['*.go'])
  return (path) => {
    const blob = blobs.get(path)
    const names = (blob && recall(blob)) ?? namesOf(root, path, blob)
    return names ? names.split(' ') : []
  }
}

function namesOf(root: string, path: string, blob: string | undefined): string {
  const place = placeOf(root, path)
  const remembered = place && recall(place)
  if (remembered !== undefined) return remembered
  const text = readWorking(root, path)
  const names = declaredNames(text).join(' ')
  // The file may have changed since git looked at it, or stand there in another form than in its blob.
  const key = blob && blob === blobOf(text, blob.length) ? blob : place
  if (key) keep(key, names)
  return names
}

/** Nothing for a link: what it leads to changes without it. */
function placeOf(root: string, path: string): string | undefined {
  const file = join(root, path)
  try {
    const stat = lstatSync(file)
    return stat.isFile() ? `${file}\0${stat.size}\0${stat.mtimeMs}` : undefined
  } catch {
    return undefined
  }
}

function blobOf(text: string, length: number): string {
  const hash = createHash(length === 64 ? 'sha256' : 'sha1')
  return hash
    .update(`blob ${Buffer.byteLength(text)}\0`)
    .update(text)
    .digest('hex')
}

function recall(key: string): string | undefined {
  const names = known.get(key)
  if (names !== undefined) keep(key, names)
  return names
}

function keep(key: string, names: string): void {
  known.delete(key)
  known.set(key, names)
  if (known.size > KEPT) known.delete(known.keys().next().value ?? '')
}
