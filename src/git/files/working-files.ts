import { readFileSync, realpathSync, statSync } from 'node:fs'
import { resolve } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import { attempt } from '../../../common/attempt.ts'
import { readPart } from '../../base/files/file-part.ts'
import { stateIn, statsOf } from '../../base/files/file-state.ts'
import { contains } from '../../base/files/paths.ts'
import { LruCache } from '../../base/lru-cache.ts'
import { parseListing } from '../run/listing.ts'
import { gitOrThrow, gitSync } from '../run/run-git.ts'
import { listIndex } from './index-listing.ts'
import { withoutZeros } from './zeros.ts'

interface KnownText {
  state: string
  text: string
}

// In characters.
const texts = new LruCache<KnownText>(64 * 1024 * 1024)

/** The text of a file in the worktree, without zeros; '' when `workingFile` gives none, or it has more than `most` bytes. */
export function readWorking(repo: string, path: string, most = Number.POSITIVE_INFINITY): string {
  const place = resolve(repo, path)
  const stats = statsOf(place)
  if (!stats) return ''
  // A link stays as it is when what it leads to changes.
  const state = stats.isFile() ? stateIn(stats) : undefined
  const name = `${repo}\0${place}`
  const known = state && texts.get(name)
  if (known && known.state === state) return stats.size <= most ? known.text : ''
  const text = readText(repo, path, most)
  return state && text ? texts.keep(name, { state, text }, text.length).text : text
}

/**
 * Gives what reads the files of a worktree. Whoever keeps it keeps nothing else: a function that is written inside another one
 * holds all that its neighbours there use.
 */
export const workingReader = (repo: string) => (path: string) => readWorking(repo, path)

function readText(repo: string, path: string, most: number): string {
  try {
    const { file, size } = locate(repo, path) ?? {}
    return file && size! <= most ? withoutZeros(readFileSync(file, 'utf8')) : ''
  } catch {
    return ''
  }
}

/** The same from the file's first bytes alone, however long it is. */
export function readWorkingStart(repo: string, path: string, bytes: number): string {
  const file = workingFile(repo, path)
  const start = file && attempt(() => readPart(file, 0, bytes))
  // A character of which only the beginning was read is left out.
  return start ? new StringDecoder('utf8').write(start) : ''
}

/**
 * The real file behind a path in the worktree, links followed; undefined when it can't be read, is no file, or really lies
 * outside, behind a link or "..".
 */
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
  // Without a link on the way, the worktree's own path is real too.
  if (!contains(file === place ? repo : realpathSync.native(repo), file)) return undefined
  const stat = statSync(file)
  return stat.isFile() ? { file, size: stat.size } : undefined
}

const LIST_WORKING = ['ls-files', '--cached', '--others', '--exclude-standard', '-z', '--']

/** Every file in the worktree that is tracked, or untracked and not ignored; throws git's failure. */
export function listWorkingFiles(repo: string, globs: readonly string[] = []): string[] {
  return onlyFiles(parseListing(gitSync(repo, [...LIST_WORKING, ...globs])))
}

/** The same, and which entries of the listing are untracked. */
export function listWorktree(repo: string): { all: string[]; untracked: string[] } {
  const { all, untracked } = listIndex(repo)
  return { all: onlyFiles(all), untracked }
}

/** The same without standing still. */
export async function listWorkingFilesAsync(repo: string, options: { timeoutMs?: number } = {}): Promise<string[]> {
  return onlyFiles(parseListing(await gitOrThrow(repo, LIST_WORKING, options)))
}

function onlyFiles(listed: readonly string[]): string[] {
  // A file in conflict is listed once for each side, and a repository inside this one as its folder.
  return [...new Set(listed)].filter((path) => !path.endsWith('/'))
}
