import { join } from 'node:path'
import { stateIn, statsOf } from '../../base/files/file-state.ts'
import { LruCache } from '../../base/lru-cache.ts'
import { parseListing } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'
import { gitFolder } from '../worktree/git-folder.ts'

/** A tracked file in git's index. */
export interface Staged {
  path: string
  mode: string
  blob: string
  /** Set if the file in the worktree differs or is missing. */
  isChanged?: true
  isGone?: true
}

export interface IndexListing {
  /** In git's order. */
  all: string[]
  untracked: string[]
  /** Undefined in a conflict, or if git was told not to check out some files. */
  staged?: Staged[]
}

/** The output of `git status`. */
export interface KnownStatus {
  /** With a code of two letters each. */
  entries: readonly { path: string; code: string }[]
  /** Result of `indexState` before git started. */
  index?: string
  /** When git started, in milliseconds. */
  readAt: number
}

const STAGED = ['ls-files', '-t', '--stage', '-z']
const ALL = [...STAGED, '--cached', '--others', '--modified', '--deleted', '--exclude-standard', '--']

const listings = new WeakMap<readonly string[], IndexListing>()

/** Pass the current `status` if you have it, or git has to check all files again. Throws git's error. */
export function listIndex(repo: string, status?: KnownStatus): IndexListing {
  const known = status && withStatus(readStaged(repo, status.index), status.entries)
  const listing = known ?? parseIndexListing(gitSync(repo, ALL))
  listings.set(listing.untracked, listing)
  return listing
}

// By the state of the index.
const indexes = new LruCache<readonly Staged[]>(16 * 1024 * 1024)
const SIZE_OF_ENTRY = 120

/** Returns a key for the content of git's index; undefined shortly after a change, when another could go unnoticed. */
export function indexState(repo: string): string | undefined {
  const file = join(gitFolder(repo), 'index')
  const stats = statsOf(file)
  const state = stats && stateIn(stats)
  return state && `${file} ${state}`
}

/** Returns what git's index contains, without comparing it with the files; undefined if it is no longer in this state. */
function readStaged(repo: string, state: string | undefined): readonly Staged[] | undefined {
  if (!state || indexState(repo) !== state) return undefined
  const known = indexes.get(state)
  if (known) return known
  const { staged } = parseIndexListing(gitSync(repo, STAGED))
  const isSame = staged && indexState(repo) === state
  return isSame ? indexes.keep(state, staged, SIZE_OF_ENTRY * staged.length) : undefined
}

/** Returns undefined in a conflict, and if a file was only announced to git. */
function withStatus(staged: readonly Staged[] | undefined, entries: KnownStatus['entries']): IndexListing | undefined {
  const untracked = entries.flatMap(({ path, code }) => (code === '??' ? path : []))
  const edits = new Map(entries.flatMap(({ path, code }) => (code === '??' ? [] : [[path, code[1]!]])))
  if (!staged || [...edits.values()].some((edit) => !' MTD'.includes(edit))) return undefined
  return {
    all: [...untracked, ...staged.map(({ path }) => path)],
    untracked,
    staged: staged.map((file) => {
      const edit = edits.get(file.path) ?? ' '
      return edit === ' ' ? file : { ...file, isChanged: true, ...(edit === 'D' && { isGone: true }) }
    }),
  }
}

/** Returns the tracked files that were listed with `untracked`, which must be the same array. */
export const stagedBeside = (untracked: readonly string[]): Staged[] | undefined => listings.get(untracked)?.staged

/**
 * Parses the output of `git ls-files -t --stage --modified --deleted -z`. Changed files have a second entry, and
 * removed ones a third.
 */
export function parseIndexListing(text: string): IndexListing {
  const all: string[] = []
  const untracked: string[] = []
  const staged: Staged[] = []
  let isPlain = true
  for (const entry of parseListing(text)) {
    // "? path", or "H 100644 <id> 0<tab>path".
    const tag = entry[0]
    const tab = entry.indexOf('\t')
    const path = tag === '?' ? entry.slice(2) : entry.slice(tab + 1)
    const last = staged.at(-1)
    if (tag === '?') untracked.push(path)
    else if (tag === 'H') staged.push({ path, mode: entry.slice(2, 8), blob: entry.slice(9, tab - 2) })
    else if (tag === 'C' && last?.path === path) last.isChanged = true
    else if (tag === 'R' && last?.path === path) last.isGone = true
    else isPlain = false
    if (tag !== 'C' && tag !== 'R') all.push(path)
  }
  return { all, untracked, staged: isPlain ? staged : undefined }
}
