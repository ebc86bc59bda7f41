import { existsSync, lstatSync } from 'node:fs'
import { join } from 'node:path'
import { fileStamp } from '../../base/files/paths.ts'
import { parseListing } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'
import { gitFolder } from './git-folder.ts'

// What lies in our folder speaks for the reviewer. A branch can track files of the same names there, and whoever checks it
// out would find words in their mouth. So a file that git tracks isn't ours, until we have written it and told git to leave
// it alone: from then on commits, resets and stashes pass over it.

/** By worktree, what git tracks in our folder, and the state of its index that says so. */
const known = new Map<string, { index: string; tracked: readonly string[] }>()

/** Whether a file of this name in our folder came with the branch. */
export function isFromBranch(worktree: string, name: string): boolean {
  return foreignEntry(join(worktree, '.quillmap')) !== undefined || pathsOf(worktree, name).length > 0
}

/** What stands in our folder's place, if it is none of ours: a branch can have git fill it from elsewhere in either way. */
export function foreignEntry(folder: string): 'a link' | 'a repository of its own' | undefined {
  if (lstatSync(folder, { throwIfNoEntry: false })?.isSymbolicLink()) return 'a link'
  return existsSync(join(folder, '.git')) ? 'a repository of its own' : undefined
}

/** Makes a file that was just written ours. Throws, with what helps, when git won't leave it alone. */
export function hideFromGit(worktree: string, name: string): void {
  const paths = pathsOf(worktree, name)
  if (paths.length === 0) return
  gitSync(worktree, ['update-index', '--skip-worktree', '--', ...paths], { allowFail: true })
  known.delete(worktree)
  if (!isFromBranch(worktree, name)) return
  const command = `git rm --cached ${paths.join(' ')}`
  throw new Error(`Git tracks ${paths[0]}, so it could be anybody's. Run "${command}" in ${worktree}, and try again.`)
}

/**
 * The paths as git writes them, which may differ from ours in small and capital letters; with the folder itself, where that
 * is a link or a submodule.
 */
function pathsOf(worktree: string, name: string): string[] {
  return trackedIn(worktree).filter((path) => ['.quillmap', `.quillmap/${name}`].includes(path.toLowerCase()))
}

function trackedIn(worktree: string): readonly string[] {
  const index = fileStamp(join(gitFolder(worktree), 'index'))
  const before = known.get(worktree)
  if (before?.index === index) return before.tracked
  const listing = index && gitSync(worktree, ['ls-files', '-t', '-z', '--', ':(icase).quillmap'], { allowFail: true })
  // "S" stands before what git leaves alone.
  const tracked = parseListing(listing)
    .filter((entry) => !entry.startsWith('S '))
    .map((entry) => entry.slice(2))
  known.set(worktree, { index, tracked })
  return tracked
}
