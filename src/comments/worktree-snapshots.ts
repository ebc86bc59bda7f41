import { existsSync, lstatSync, statSync } from 'node:fs'
import { readFile, readlink } from 'node:fs/promises'
import { join } from 'node:path'
import type { ChangedFile, WorktreeState } from '../../common/records/comments.ts'
import { reallyContains } from '../base/files/paths.ts'
import { keepSnapshot } from '../base/state/hash-store.ts'
import { home } from '../base/state/home.ts'
import { readJson } from '../base/state/json-file.ts'
import { parseNumstat } from '../git/changes/numstat.ts'
import { parseListing } from '../git/run/listing.ts'
import { git } from '../git/run/run-git.ts'
import { isOurFile } from '../git/worktree/own-folder.ts'

const MAX_FILES = 500
// The limit for a file. Each version is kept for a week, so those of a growing log would fill the disk.
const MAX_SIZE = 64 * 2 ** 20
// A file can change twice within one tick of the file system's clock, which may take a second.
const SETTLED_MS = 1000
const COMPARISONS = 8

interface Reading {
  /** Changes with the file. If it is '', the file is always read again. */
  stamp: string
  hash: string
}

const NOTHING: Reading = { stamp: '', hash: '' }

/** The last state by worktree, then by path. */
const readings = new Map<string, Map<string, Reading>>()

/**
 * Stores the changed files of a worktree as snapshots, and returns their hashes. Limited to 500 files, untracked ones
 * last.
 */
export async function worktreeState(worktree: string, base: string): Promise<WorktreeState> {
  const [changed, others] = await Promise.all([
    git(worktree, ['diff', '--name-only', '-z', '--no-renames', '--end-of-options', base, '--'], {
      onFailure: 'empty',
    }),
    git(worktree, ['ls-files', '--others', '--exclude-standard', '-z'], { onFailure: 'empty' }),
  ])
  const untracked = new Set(parseListing(others))
  const paths = new Set([...parseListing(changed), ...untracked])
  const last = readings.get(worktree)
  const now = new Map<string, Reading>()
  for (const path of [...paths].filter((path) => !isOurFile(path, !untracked.has(path))).slice(0, MAX_FILES)) {
    now.set(path, await read(worktree, path, untracked.has(path), last?.get(path)))
  }
  readings.set(worktree, now)
  // Don't assign the members one by one: a file may be called "__proto__".
  return Object.fromEntries([...now].map(([path, { hash }]) => [path, hash]))
}

/** Stores a whole state as a snapshot, and returns its SHA-1. */
export const keepState = (state: WorktreeState): string => keepSnapshot(Buffer.from(JSON.stringify(state)))

/** Returns the state, loading it if only its hash is given. Undefined if the snapshot is gone. */
export function stateOf(state: WorktreeState | string | undefined): WorktreeState | undefined {
  if (typeof state !== 'string') return state
  return /^[0-9a-f]{40}$/.test(state)
    ? readJson<WorktreeState | undefined>(home('snapshots', state), undefined)
    : undefined
}

/** Stores a file as it is in the base, and returns its SHA-1, or '' if it doesn't exist there. */
export async function baseSnapshot(worktree: string, base: string, path: string): Promise<string> {
  const bytes = await git(worktree, ['cat-file', 'blob', '--end-of-options', `${base}:${path}`], {
    output: 'bytes',
  }).catch(() => undefined)
  return bytes ? keepSnapshot(bytes) : ''
}

/** Stores a file as it is now, and returns its SHA-1, or '' if it doesn't exist. */
export async function workingSnapshot(worktree: string, path: string): Promise<string> {
  return (await read(worktree, path, false)).hash
}

/** Returns the changed files between two states with their line counts, sorted by path. */
export async function changesBetween(
  worktree: string,
  base: string,
  before: WorktreeState,
  now: WorktreeState,
): Promise<ChangedFile[]> {
  const [from, to] = [new Map(Object.entries(before)), new Map(Object.entries(now))]
  const paths = [...new Set([...from.keys(), ...to.keys()])].sort().filter((path) => from.get(path) !== to.get(path))
  // A file that is missing in the earlier state was the same as in the base, or didn't exist.
  const sinceBase = paths.every((path) => from.has(path)) ? new Map<string, string>() : await numstat(worktree, base)
  const changes: ChangedFile[] = []
  for (let at = 0; at < paths.length; at += COMPARISONS) {
    const counted = paths.slice(at, at + COMPARISONS).map(async (file) => {
      const counts = from.has(file) ? undefined : sinceBase.get(file)
      if (counts) return { file, ...countsOf(counts) }
      const hash = to.get(file) ?? (await workingSnapshot(worktree, file))
      return { file, ...(await compare(worktree, from.get(file) ?? '', hash)) }
    })
    changes.push(...(await Promise.all(counted)))
  }
  return changes.filter(({ added, removed }) => added > 0 || removed > 0)
}

async function numstat(worktree: string, base: string): Promise<Map<string, string>> {
  return parseNumstat(
    await git(worktree, ['diff', '--numstat', '-z', '--no-renames', '--end-of-options', base, '--'], {
      onFailure: 'empty',
    }),
  )
}

/** Counts the changed lines between two snapshots. '' stands for a missing file. */
async function compare(worktree: string, from: string, to: string): Promise<{ added: number; removed: number }> {
  if (from === to) return { added: 0, removed: 0 }
  if (from === '') return { added: await countLines(to), removed: 0 }
  if (to === '') return { added: 0, removed: await countLines(from) }
  const files = [home('snapshots', from), home('snapshots', to)]
  return countsOf(await git(worktree, ['diff', '--no-index', '--numstat', '--', ...files], { onFailure: 'output' }))
}

/** Parses the output of `git diff --numstat` for one file. Binary files have dashes instead of numbers. */
function countsOf(numstat: string): { added: number; removed: number } {
  const [added, removed] = numstat.split('\t', 2).map((count) => Number.parseInt(count, 10) || 0)
  return { added: added ?? 0, removed: removed ?? 0 }
}

/** Counts the lines of a new file like git, which reports 0 for a binary file. */
async function countLines(snapshot: string): Promise<number> {
  const bytes = await readFile(home('snapshots', snapshot)).catch(() => Buffer.alloc(0))
  if (bytes.length === 0 || bytes.subarray(0, 8000).includes(0)) return 0
  let lines = bytes.at(-1) === 10 ? 0 : 1
  for (let at = bytes.indexOf(10); at >= 0; at = bytes.indexOf(10, at + 1)) lines++
  return lines
}

async function read(worktree: string, path: string, isUntracked: boolean, last?: Reading): Promise<Reading> {
  const file = join(worktree, path)
  try {
    const stat = lstatSync(file, { bigint: true })
    const stamp = `${stat.ino} ${stat.size} ${stat.mtimeNs} ${stat.ctimeNs}`
    if (last?.stamp === stamp && existsSync(home('snapshots', last.hash))) return last
    const isLink = stat.isSymbolicLink()
    const bytes = isLink && isUntracked ? Buffer.from(await readlink(file)) : await contentOf(worktree, file)
    // The metadata of a link doesn't change with the file behind it.
    const isSettled = !isLink && Date.now() - Number(stat.mtimeMs) > SETTLED_MS
    return { stamp: isSettled ? stamp : '', hash: bytes ? keepSnapshot(bytes) : '' }
  } catch {
    return NOTHING
  }
}

/** Returns undefined if the file is too large or, behind a symlink, outside of the worktree. */
async function contentOf(worktree: string, file: string): Promise<Buffer | undefined> {
  const stat = statSync(file)
  return stat.isFile() && stat.size <= MAX_SIZE && reallyContains(worktree, file) ? readFile(file) : undefined
}
