import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { git, IN_CHECKS } from '../run/run-git.ts'

export interface Worktree {
  path: string
  /** Commit id. */
  head?: string
  /** Short name; missing if HEAD is detached. */
  branch?: string
  bare?: true
  detached?: true
}

/** Returns the main checkout first. Rejects with git's error. */
export async function listWorktrees(repo: string): Promise<Worktree[]> {
  // Don't use `-z`: the git of many systems is too old for it.
  const worktrees = parseWorktrees(await git(repo, ['worktree', 'list', '--porcelain'], IN_CHECKS))
  const [main, ...linked] = worktrees
  if (!main || worktrees.some(({ path }) => path === repo) || !isGitFolder(main.path)) return worktrees
  // The git folder of a submodule is outside its checkout, and git lists that folder instead.
  return [{ ...main, path: repo }, ...linked]
}

const isGitFolder = (path: string) => existsSync(join(path, 'HEAD')) && !existsSync(join(path, '.git'))

/** Leaves out bare repositories, which have no files. */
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

// Git requires the option twice for a locked worktree, which it leaves behind if it is stopped while creating it.
const FORCE = ['--force', '--force']

/** Works even if git still lists a worktree whose folder is gone. */
export async function addWorktree(repo: string, folder: string, commit: string): Promise<void> {
  await git(repo, ['worktree', 'add', '--quiet', ...FORCE, '--detach', folder, commit])
}

/** Also removes git's data about worktrees whose folders are gone. */
export async function removeWorktree(repo: string, folder: string): Promise<void> {
  await git(repo, ['worktree', 'remove', ...FORCE, folder], { onFailure: 'empty' })
  await git(repo, ['worktree', 'prune'], { onFailure: 'empty' })
}
