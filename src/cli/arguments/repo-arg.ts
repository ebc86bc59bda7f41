import { resolve } from 'node:path'
import { Refusal } from '../../base/refusal.ts'
import type { GitError } from '../../git/run/run-git.ts'
import { repoRoot } from '../../git/worktree/repo-root.ts'
import type { Args } from './args.ts'

/** Returns the worktree that contains the positional argument at `index`, or else the current folder. */
export function repoArg({ rest }: Pick<Args, 'rest'>, index = 0): string {
  return worktreeAround(rest[index] ?? '.')
}

/** Returns the worktree that contains a folder. Throws `Refusal` if there is none. */
export function worktreeAround(folder: string): string {
  const path = resolve(folder)
  try {
    return repoRoot(path)
  } catch (error) {
    throw new Refusal(`Quillo can't use ${path}: ${(error as GitError).reason.replace(/^fatal: /, '')}`)
  }
}
