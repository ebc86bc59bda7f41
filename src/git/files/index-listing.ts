import { parseListing } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'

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

const OPTIONS = ['-t', '--stage', '--cached', '--others', '--modified', '--deleted', '--exclude-standard', '-z', '--']

const listings = new WeakMap<readonly string[], IndexListing>()

/** Throws git's error. */
export function listIndex(repo: string): IndexListing {
  const listing = parseIndexListing(gitSync(repo, ['ls-files', ...OPTIONS]))
  listings.set(listing.untracked, listing)
  return listing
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
