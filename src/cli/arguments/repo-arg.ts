import { resolve } from 'node:path'
import { Refusal } from '../../base/refusal.ts'
import type { GitError } from '../../git/run/run-git.ts'
import { repoRoot } from '../../git/worktree/repo-root.ts'
import type { Args } from './args.ts'

/** The worktree that the positional argument at `index` lies in; without one, that of the current folder. */
export function repoArg({ rest }: Pick<Args, 'rest'>, index = 0): string {
  return worktreeAround(rest[index] ?? '.')
}

/** The worktree that a folder lies in; refuses one that lies in none. */
export function worktreeAround(folder: string): string {
  const path = resolve(folder)
  try {
    return repoRoot(path)
  } catch (error) {
    throw new Refusal(`Quillo can't use ${path}: ${(error as GitError).reason.replace(/^fatal: /, '')}`)
  }
}
