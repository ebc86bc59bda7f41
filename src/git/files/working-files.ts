import { readFileSync, realpathSync, statSync } from 'node:fs'
import { resolve } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import { attempt } from '../../../common/attempt.ts'
import { readPart } from '../../base/files/file-part.ts'
import { stateIn, statsOf } from '../../base/files/file-state.ts'
import { contains } from '../../base/files/paths.ts'
import { LruCache } from '../../base/lru-cache.ts'
import { parseListing } from '../run/listing.ts'
import { git, gitSync } from '../run/run-git.ts'
import { type KnownStatus, listIndex } from './index-listing.ts'
import { withoutZeros } from './zeros.ts'

interface KnownText {
  state: string
  text: string
}

// By worktree and path.
const texts = new LruCache<KnownText>(64 * 1024 * 1024)

/** Removes zeros. Returns '' if `workingFile` returns undefined, or the file has more than `most` bytes. */
export function readWorking(repo: string, path: string, most = Number.POSITIVE_INFINITY): string {
  const place = resolve(repo, path)
  const stats = statsOf(place)
  if (!stats) return ''
  // Don't cache links: they stay the same when their target changes.
  const state = stats.isFile() ? stateIn(stats) : undefined
  const name = `${repo}\0${place}`
  const known = state && texts.get(name)
  if (known && known.state === state) return stats.size <= most ? known.text : ''
  const text = readText(repo, path, most)
  return state && text ? texts.keep(name, { state, text }, text.length).text : text
}

/** Defined here, because a function inside another one keeps all variables of its neighbors in memory. */
export const workingReader = (repo: string) => (path: string) => readWorking(repo, path)

function readText(repo: string, path: string, most: number): string {
  try {
    const { file, size } = locate(repo, path) ?? {}
    return file && size! <= most ? withoutZeros(readFileSync(file, 'utf8')) : ''
  } catch {
    return ''
  }
}

/** Keeps zeros. Returns '' if `workingFile` returns undefined. */
export function readWorkingStart(repo: string, path: string, bytes: number): string {
  const file = workingFile(repo, path)
  const start = file && attempt(() => readPart(file, 0, bytes))
  // Leaves out a character that was cut in half.
  return start ? new StringDecoder('utf8').write(start) : ''
}

/** Resolves all links. Returns undefined if the path can't be read, isn't a file, or leads out of the worktree. */
export function workingFile(repo: string, path: string): string | undefined {
  try {
    return locate(repo, path)?.file
  } catch {
    return undefined
  }
}

function locate(repo: string, path: string): { file: string; size: number } | undefined {
  const place = resolve(repo, path)
  const file = realpathSync.native(place)
  // Without links in the path, `repo` is a real path, too.
  if (!contains(file === place ? repo : realpathSync.native(repo), file)) return undefined
  const stat = statSync(file)
  return stat.isFile() ? { file, size: stat.size } : undefined
}

const LIST_WORKING = ['ls-files', '--cached', '--others', '--exclude-standard', '-z', '--']

/** Includes untracked files, but not ignored ones. Throws git's error. */
export function listWorkingFiles(repo: string, globs: readonly string[] = []): string[] {
  return onlyFiles(parseListing(gitSync(repo, [...LIST_WORKING, ...globs])))
}

/** See `listIndex` for `status`. */
export function listWorktree(repo: string, status?: KnownStatus): { all: string[]; untracked: string[] } {
  const { all, untracked } = listIndex(repo, status)
  return { all: onlyFiles(all), untracked }
}

export async function listWorkingFilesAsync(repo: string, options: { timeoutMs?: number } = {}): Promise<string[]> {
  return onlyFiles(parseListing(await git(repo, LIST_WORKING, options)))
}

function onlyFiles(listed: readonly string[]): string[] {
  // A file with a conflict is listed once for each side, and a nested repository as a folder.
  return [...new Set(listed)].filter((path) => !path.endsWith('/'))
}
