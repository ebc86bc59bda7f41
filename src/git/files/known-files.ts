import { join } from 'node:path'
import { stateIn, statsOf } from '../../base/files/file-state.ts'
import { LruCache } from '../../base/lru-cache.ts'
import { unchangedBlobs } from './blobs.ts'
import { isTextOf } from './texts-at.ts'
import { readWorking } from './working-files.ts'

/** Finds plain data in a text, given nothing else but its path. The function itself stands for what it finds. */
export type Reading<T> = (text: string, path: string) => T

/** Gives what a reading finds in a file. */
export type ReadFile = <T>(path: string, reading: Reading<T>) => T

export interface KnownFilesOptions {
  readText?: (path: string) => string
  /** Gives the blobs of files that stand as they are there, so that nobody has to look for them; git is asked otherwise. */
  blobAt?: (path: string) => string | undefined
}

/** What was found in one text, by the reading. */
interface Findings {
  found: Map<Reading<unknown>, unknown>
  /** In characters, as JSON. */
  size: number
}

/** A file as one run meets it. */
interface OpenFile {
  findings: Findings
  /** What they are remembered by, besides the blob. */
  names: string[]
  /** The file's blob, as far as git knows. */
  blob?: string
}

// In characters: once by the state of the file, and once by its path and blob.
const known = new LruCache<Findings>(96 * 1024 * 1024)

/**
 * Reads files of a worktree. What was found in one is kept for as long as the file stays as it is, for every worktree that
 * has the same; a file that changes from now on may still be given as it was.
 */
export function knownFiles(
  root: string,
  globs: readonly string[],
  { readText = (path) => readWorking(root, path), blobAt }: KnownFilesOptions = {},
): ReadFile {
  let blobs: ReadonlyMap<string, string> | undefined
  const files = new Map<string, OpenFile>()

  function open(path: string): OpenFile {
    const given = blobAt?.(path)
    return given ? { findings: known.get(nameOf(given, path)) ?? nothing(), names: [], blob: given } : look(path)
  }

  function look(path: string): OpenFile {
    const place = placeOf(join(root, path))
    const names = place ? [place] : []
    const findings = place && known.get(place)
    if (findings) return { findings, names }
    // Another worktree may have met the same file. Git is asked late: its answer takes a look at all files.
    if (!blobAt) blobs ??= unchangedBlobs(root, globs)
    const blob = blobs?.get(path)
    const same = blob && known.get(nameOf(blob, path))
    if (place && same) known.keep(place, same, same.size)
    return { findings: same || nothing(), names, blob }
  }

  return <T>(path: string, reading: Reading<T>): T => {
    // Several readings ask about the same file.
    const file = files.get(path) ?? open(path)
    files.set(path, file)
    if (file.findings.found.has(reading)) return file.findings.found.get(reading) as T
    const text = readText(path)
    const { names, blob } = file
    // The file may have changed since git looked at it, or stand there in another form than in its blob.
    const isBlob = blob !== undefined && isTextOf(blob, text)
    if (blob && !isBlob) Object.assign(file, { findings: nothing(), blob: undefined })
    const { findings } = file
    const json = JSON.stringify(reading(text, path)) as string | undefined
    // Names cut out of a text keep the whole text in memory.
    const found: T = json && JSON.parse(json)
    findings.found.set(reading, found)
    findings.size += json?.length ?? 0
    for (const name of isBlob ? [...names, nameOf(blob, path)] : names) known.keep(name, findings, findings.size)
    return found
  }
}

const nothing = (): Findings => ({ found: new Map(), size: 0 })

const nameOf = (blob: string, path: string): string => `${blob} ${path}`

/** Nothing for a link: what it leads to changes without it. */
function placeOf(file: string): string | undefined {
  const stats = statsOf(file)
  const state = stats?.isFile() ? stateIn(stats) : undefined
  return state && `${file}\0${state}`
}
