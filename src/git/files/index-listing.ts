import { parseListing } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'

/** A tracked file as git's index has it. */
export interface Staged {
  path: string
  mode: string
  blob: string
  /** Set where the worktree has it otherwise, or not at all. */
  isChanged?: true
  isGone?: true
}

export interface IndexListing {
  /** All entries by name, as git lists them. */
  all: string[]
  untracked: string[]
  /** Undefined where there is more to a file than its blob: in a conflict, or when git was told not to check it out. */
  staged?: Staged[]
}

const OPTIONS = ['-t', '--stage', '--cached', '--others', '--modified', '--deleted', '--exclude-standard', '-z', '--']

const listings = new WeakMap<readonly string[], IndexListing>()

/** What git has and hasn't in the index of a worktree, and what is changed there; throws git's failure. */
export function listIndex(repo: string): IndexListing {
  const listing = parseIndexListing(gitSync(repo, ['ls-files', ...OPTIONS]))
  listings.set(listing.untracked, listing)
  return listing
}

/** What was listed together with these untracked files. */
export const stagedBeside = (untracked: readonly string[]): Staged[] | undefined => listings.get(untracked)?.staged

/** Reads what `git ls-files -t --stage --modified --deleted -z` prints: changed files once more, and removed ones twice. */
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
