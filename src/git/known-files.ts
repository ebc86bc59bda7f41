import { createHash } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { unchangedBlobs } from './blobs.ts'
import { readWorking } from './files.ts'

/** Finds plain data in a text, given nothing else but its path. The function itself stands for what it finds. */
export type Reading<T> = (text: string, path: string) => T

/** Gives what a reading finds in a file. */
export type ReadFile = <T>(path: string, reading: Reading<T>) => T

const KEPT = 50_000

// What was found in each file, by its path and blob, or by its place, size and time; the latest used stand last.
const known = new Map<string, Map<Reading<unknown>, unknown>>()

/**
 * Reads files of a worktree. What was found in one is kept for as long as the file stays as it is, for every worktree that
 * has the same; a file that changes from now on may still be given as it was.
 */
export function knownFiles(
  root: string,
  globs: readonly string[],
  readText: (path: string) => string = (path) => readWorking(root, path),
): ReadFile {
  const blobs = unchangedBlobs(root, globs)
  return <T>(path: string, reading: Reading<T>): T => {
    const blob = blobs.get(path)
    const byBlob = blob && `${blob}\0${path}`
    const remembered = byBlob ? recall(byBlob) : undefined
    if (remembered?.has(reading)) return remembered.get(reading) as T
    const place = placeOf(join(root, path))
    const atPlace = place ? recall(place) : undefined
    if (atPlace?.has(reading)) return atPlace.get(reading) as T
    const text = readText(path)
    const found = detached(reading(text, path))
    // The file may have changed since git looked at it, or stand there in another form than in its blob.
    const key = blob && blob === blobOf(text, blob.length) ? byBlob : place
    if (key) keep(key, (recall(key) ?? new Map()).set(reading, found))
    return found
  }
}

/** Nothing for a link: what it leads to changes without it. */
function placeOf(file: string): string | undefined {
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

/** Names cut out of a text keep the whole text in memory. */
const detached = <T>(found: T): T => (found === undefined ? found : JSON.parse(JSON.stringify(found)))

function recall(key: string): Map<Reading<unknown>, unknown> | undefined {
  const findings = known.get(key)
  if (findings) keep(key, findings)
  return findings
}

function keep(key: string, findings: Map<Reading<unknown>, unknown>): void {
  known.delete(key)
  known.set(key, findings)
  if (known.size > KEPT) known.delete(known.keys().next().value ?? '')
}
