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
import { gitBytes, gitOrEmpty, gitPartialOutput } from '../git/run/run-git.ts'
import { isKeptByUs } from '../git/worktree/own-folder.ts'

const MAX_FILES = 500
// As much as is taken of a file at the base. Each version is kept for a week: of a log that grows, that would fill the disk.
const MAX_SIZE = 64 * 2 ** 20
// A file can change again within one tick of its file system's clock, and some of those tick once a second.
const SETTLED_MS = 1000
const COMPARISONS = 8

interface Reading {
  /** Changes when the file does; '' for a file to read again whatever it looks like. */
  stamp: string
  hash: string
}

const NOTHING: Reading = { stamp: '', hash: '' }

/** Each worktree's last state, by path. */
const readings = new Map<string, Map<string, Reading>>()

/** The changed files of a worktree as they are now, kept as snapshots: the first 500, untracked ones last. */
export async function worktreeState(worktree: string, base: string): Promise<WorktreeState> {
  const [changed, others] = await Promise.all([
    gitOrEmpty(worktree, ['diff', '--name-only', '-z', '--no-renames', '--end-of-options', base, '--']),
    gitOrEmpty(worktree, ['ls-files', '--others', '--exclude-standard', '-z']),
  ])
  const untracked = new Set(parseListing(others))
  const paths = new Set([...parseListing(changed), ...untracked])
  const last = readings.get(worktree)
  const now = new Map<string, Reading>()
  for (const path of [...paths].filter((path) => !isKeptByUs(path)).slice(0, MAX_FILES)) {
    now.set(path, await read(worktree, path, untracked.has(path), last?.get(path)))
  }
  readings.set(worktree, now)
  // Not by assignment: a file may be called "__proto__".
  return Object.fromEntries([...now].map(([path, { hash }]) => [path, hash]))
}

/** Keeps a whole state as a snapshot, which names every changed file, and gives the SHA-1 it is found under. */
export const keepState = (state: WorktreeState): string => keepSnapshot(Buffer.from(JSON.stringify(state)))

/** A state, also one that was kept; undefined when that is gone. */
export function stateOf(state: WorktreeState | string | undefined): WorktreeState | undefined {
  if (typeof state !== 'string') return state
  return /^[0-9a-f]{40}$/.test(state)
    ? readJson<WorktreeState | undefined>(home('snapshots', state), undefined)
    : undefined
}

/** Keeps a file as it is at the base, and gives its SHA-1; '' when it isn't there. */
export async function baseSnapshot(worktree: string, base: string, path: string): Promise<string> {
  const bytes = await gitBytes(worktree, ['cat-file', 'blob', '--end-of-options', `${base}:${path}`])
  return bytes ? keepSnapshot(bytes) : ''
}

/** Keeps a file as it is now, and gives its SHA-1; '' when it is gone. */
export async function workingSnapshot(worktree: string, path: string): Promise<string> {
  return (await read(worktree, path, false)).hash
}

/** What changed from one state of a worktree to the next, file by file, sorted. */
export async function changesBetween(
  worktree: string,
  base: string,
  before: WorktreeState,
  now: WorktreeState,
): Promise<ChangedFile[]> {
  const [from, to] = [new Map(Object.entries(before)), new Map(Object.entries(now))]
  const paths = [...new Set([...from.keys(), ...to.keys()])].sort().filter((path) => from.get(path) !== to.get(path))
  // A file that the earlier state doesn't list was unchanged since the base then, or wasn't there.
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
    await gitOrEmpty(worktree, ['diff', '--numstat', '-z', '--no-renames', '--end-of-options', base, '--']),
  )
}

/** The lines added and removed from one snapshot to another; '' stands for no file. */
async function compare(worktree: string, from: string, to: string): Promise<{ added: number; removed: number }> {
  if (from === to) return { added: 0, removed: 0 }
  if (from === '') return { added: await countLines(to), removed: 0 }
  if (to === '') return { added: 0, removed: await countLines(from) }
  const files = [home('snapshots', from), home('snapshots', to)]
  return countsOf(await gitPartialOutput(worktree, ['diff', '--no-index', '--numstat', '--', ...files]))
}

/** Reads what git prints for one file; a binary one has dashes for numbers. */
function countsOf(numstat: string): { added: number; removed: number } {
  const [added, removed] = numstat.split('\t', 2).map((count) => Number.parseInt(count, 10) || 0)
  return { added: added ?? 0, removed: removed ?? 0 }
}

/** As git counts a file that is all new: none when it is binary. */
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
    // A link stays as it is when the file behind it changes.
    const isSettled = !isLink && Date.now() - Number(stat.mtimeMs) > SETTLED_MS
    return { stamp: isSettled ? stamp : '', hash: bytes ? keepSnapshot(bytes) : '' }
  } catch {
    return NOTHING
  }
}

/** Nothing for what really lies outside of the worktree: a link would have us keep a copy of it. */
async function contentOf(worktree: string, file: string): Promise<Buffer | undefined> {
  const stat = statSync(file)
  return stat.isFile() && stat.size <= MAX_SIZE && reallyContains(worktree, file) ? readFile(file) : undefined
}
