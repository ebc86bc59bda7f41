import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { blobOf, unchangedBlobs } from './blobs.ts'
import { readWorking } from './files.ts'

/** Finds plain data in a text, given nothing else but its path. The function itself stands for what it finds. */
export type Reading<T> = (text: string, path: string) => T

/** Gives what a reading finds in a file. */
export type ReadFile = <T>(path: string, reading: Reading<T>) => T

export interface KnownFilesOptions {
  readText?: (path: string) => string
  /** Files that no other worktree is likely to have. */
  changed?: { has(path: string): boolean }
}

const KEPT = 200_000

// What was found, by the reading and the file: once by its place, size and time, and once by its path and blob. The latest
// used stand last.
const known = new Map<string, unknown>()
const readings: Reading<unknown>[] = []

/**
 * Reads files of a worktree. What was found in one is kept for as long as the file stays as it is, for every worktree that
 * has the same; a file that changes from now on may still be given as it was.
 */
export function knownFiles(
  root: string,
  globs: readonly string[],
  { readText = (path) => readWorking(root, path), changed }: KnownFilesOptions = {},
): ReadFile {
  let blobs: ReadonlyMap<string, string> | undefined
  const places = new Map<string, string | undefined>()
  return <T>(path: string, reading: Reading<T>): T => {
    const id = idOf(reading)
    // Several readings ask about the same file.
    if (!places.has(path)) places.set(path, placeOf(join(root, path)))
    const place = places.get(path)
    const byPlace = place && `${id} ${place}`
    if (byPlace && known.has(byPlace)) return keep(byPlace, known.get(byPlace) as T)
    // Another worktree may have met the same file. Git is asked late: its answer takes a look at all files.
    if (!changed?.has(path)) blobs ??= unchangedBlobs(root, globs)
    const blob = blobs?.get(path)
    const byBlob = blob && `${id} ${blob} ${path}`
    if (byBlob && known.has(byBlob)) {
      const found = keep(byBlob, known.get(byBlob) as T)
      return byPlace ? keep(byPlace, found) : found
    }
    const text = readText(path)
    const found = detached(reading(text, path))
    if (byPlace) keep(byPlace, found)
    // The file may have changed since git looked at it, or stand there in another form than in its blob.
    return byBlob && blob === blobOf(text, blob.length) ? keep(byBlob, found) : found
  }
}

function idOf(reading: Reading<unknown>): number {
  const id = readings.indexOf(reading)
  return id === -1 ? readings.push(reading) - 1 : id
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

/** Names cut out of a text keep the whole text in memory. */
const detached = <T>(found: T): T => (found === undefined ? found : JSON.parse(JSON.stringify(found)))

function keep<T>(key: string, found: T): T {
  known.delete(key)
  known.set(key, found)
  if (known.size > KEPT) known.delete(known.keys().next().value ?? '')
  return found
}
