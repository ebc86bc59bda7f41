import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { gitOrThrow, gitSucceeds, gitWithTimeout } from '../run/run-git.ts'

export interface Worktree {
  path: string
  /** The id of the commit checked out. */
  head?: string
  /** The short name of the branch; absent when HEAD is detached. */
  branch?: string
  bare?: true
  detached?: true
}

/** The worktrees of the repository with this main checkout, which comes first, in git's order; rejects when git can't tell. */
export async function listWorktrees(repo: string): Promise<Worktree[]> {
  // Without `-z`, which is younger than the git that many systems come with.
  const worktrees = parseWorktrees(await gitWithTimeout(repo, ['worktree', 'list', '--porcelain']))
  const [main, ...linked] = worktrees
  if (!main || worktrees.some(({ path }) => path === repo) || !isGitFolder(main.path)) return worktrees
  // The git folder of a submodule lies elsewhere, and git then names that folder in place of the checkout.
  return [{ ...main, path: repo }, ...linked]
}

const isGitFolder = (path: string) => existsSync(join(path, 'HEAD')) && !existsSync(join(path, '.git'))

/** Reads what `git worktree list --porcelain` prints; a bare repository has no files to show and is left out. */
export function parseWorktrees(text: string): Worktree[] {
  const worktrees: Worktree[] = []
  for (const line of text.split(/\r?\n/)) {
    if (line.startsWith('worktree ')) worktrees.push({ path: line.slice('worktree '.length) })
    const worktree = worktrees.at(-1)
    if (!worktree) continue
    if (line.startsWith('HEAD ')) worktree.head = line.slice('HEAD '.length)
    else if (line.startsWith('branch ')) worktree.branch = line.slice('branch '.length).replace(/^refs\/heads\//, '')
    else if (line === 'bare') worktree.bare = true
    else if (line === 'detached') worktree.detached = true
  }
  return worktrees.filter((worktree) => !worktree.bare)
}

// Said twice, it holds for a locked worktree as well: git leaves one behind that was stopped while it made it.
const FORCE = ['--force', '--force']

/** Checks a commit out, detached, into a new folder; also where git still knows a worktree whose folder is gone. */
export async function addWorktree(repo: string, folder: string, commit: string): Promise<void> {
  await gitOrThrow(repo, ['worktree', 'add', '--quiet', ...FORCE, '--detach', folder, commit])
}

/** Removes a worktree with everything in it, and what git keeps of those whose folders are gone. */
export async function removeWorktree(repo: string, folder: string): Promise<void> {
  await gitSucceeds(repo, ['worktree', 'remove', ...FORCE, folder])
  await gitSucceeds(repo, ['worktree', 'prune'])
}
