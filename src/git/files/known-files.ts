import type { BigIntStats } from 'node:fs'
import { join } from 'node:path'
import { isSettled, stateIn, statsOf } from '../../base/files/file-state.ts'
import { LruCache } from '../../base/lru-cache.ts'
import { unchangedBlobs } from './blobs.ts'
import { isTextOf } from './texts-at.ts'
import { readWorking } from './working-files.ts'

/** Extracts plain data that depends only on text and path. The function itself is the cache key. */
export type Reading<T> = (text: string, path: string) => T

export type ReadFile = <T>(path: string, reading: Reading<T>) => T

export interface KnownFilesOptions {
  readText?: (path: string) => string
  /** Returns the blob id of an unchanged file. Without this function, git is asked. */
  blobAt?: (path: string) => string | undefined
}

interface Findings {
  found: Map<Reading<unknown>, unknown>
  /** Length of the results as JSON. */
  size: number
}

interface OpenFile {
  findings: Findings
  /** Cache keys besides the blob id. */
  names: string[]
  blob?: string
}

// Findings are stored twice: by the state of the file, and by its blob id and path.
const known = new LruCache<Findings>(96 * 1024 * 1024)

/**
 * Returns a function that caches its results for all worktrees with the same file. It may miss changes made after this
 * call.
 */
export function knownFiles(
  root: string,
  globs: readonly string[],
  { readText = (path) => readWorking(root, path), blobAt }: KnownFilesOptions = {},
): ReadFile {
  let blobs: ReadonlyMap<string, string> | undefined
  let listedAt = 0
  const files = new Map<string, OpenFile>()

  function open(path: string): OpenFile {
    const given = blobAt?.(path)
    return given ? { findings: known.get(nameOf(given, path)) ?? nothing(), names: [], blob: given } : look(path)
  }

  function look(path: string): OpenFile {
    const stats = statsOf(join(root, path))
    const place = stats && placeOf(join(root, path), stats)
    const names = place ? [place] : []
    const findings = place && known.get(place)
    if (findings) return { findings, names }
    // Another worktree may have read the same file. Ask git only now, because it checks all files.
    if (!blobAt && !blobs) {
      listedAt = Date.now()
      blobs = unchangedBlobs(root, globs)
    }
    const blob = blobs?.get(path)
    const same = blob && known.get(nameOf(blob, path))
    // The file may have been edited after git listed it.
    if (place && same && isSettled(stats.ctimeNs, listedAt)) known.keep(place, same, same.size)
    return { findings: same || nothing(), names, blob }
  }

  return <T>(path: string, reading: Reading<T>): T => {
    const file = files.get(path) ?? open(path)
    files.set(path, file)
    if (file.findings.found.has(reading)) return file.findings.found.get(reading) as T
    const text = readText(path)
    const { names, blob } = file
    // The file may have changed since, or differ from its blob, for example in its line breaks.
    const isBlob = blob !== undefined && isTextOf(blob, text)
    if (blob && !isBlob) Object.assign(file, { findings: nothing(), blob: undefined })
    const { findings } = file
    const json = JSON.stringify(reading(text, path)) as string | undefined
    // A substring would keep the whole text in memory.
    const found: T = json && JSON.parse(json)
    findings.found.set(reading, found)
    findings.size += json?.length ?? 0
    for (const name of isBlob ? [...names, nameOf(blob, path)] : names) known.keep(name, findings, findings.size)
    return found
  }
}

const nothing = (): Findings => ({ found: new Map(), size: 0 })

const nameOf = (blob: string, path: string): string => `${blob} ${path}`

/** Returns undefined for a link, whose target changes independently. */
function placeOf(file: string, stats: BigIntStats): string | undefined {
  const state = stats.isFile() ? stateIn(stats) : undefined
  return state && `${file}\0${state}`
}
