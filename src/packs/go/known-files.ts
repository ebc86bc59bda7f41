import { createHash } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { unchangedBlobs } from '../../git/blobs.ts'
import { readWorking } from '../../git/files.ts'
import { declaredIn, type FileDeclarations } from './packages.ts'

const KEPT = 50_000

// What files declare, by the blob or by the place, size and time of the file; the latest used stand last.
const known = new Map<string, FileDeclarations>()

/** Tells what the Go files of a worktree declare, and reads only those that are new since the last time. */
export function knownDeclarations(root: string): (path: string) => FileDeclarations {
  const blobs = unchangedBlobs(root, ['*.go'])
  return (path) => {
    const blob = blobs.get(path)
    return (blob && recall(blob)) || readDeclarations(root, path, blob)
  }
}

function readDeclarations(root: string, path: string, blob: string | undefined): FileDeclarations {
  const place = placeOf(root, path)
  const remembered = place && recall(place)
  if (remembered) return remembered
  const text = readWorking(root, path)
  const declared = declaredIn(text)
  // The file may have changed since git looked at it, or stand there in another form than in its blob.
  const key = blob && blob === blobOf(text, blob.length) ? blob : place
  if (key) keep(key, declared)
  return declared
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

function recall(key: string): FileDeclarations | undefined {
  const declared = known.get(key)
  if (declared) keep(key, declared)
  return declared
}

function keep(key: string, declared: FileDeclarations): void {
  known.delete(key)
  known.set(key, declared)
  if (known.size > KEPT) known.delete(known.keys().next().value ?? '')
}
