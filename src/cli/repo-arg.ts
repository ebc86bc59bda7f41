import { resolve } from 'node:path'
import { Refusal } from '../base/refusal.ts'
import { repoRoot } from '../git/repo-root.ts'
import type { Args } from './args.ts'

/** The worktree that the positional argument at `index` lies in; without one, that of the current folder. */
export function repoArg({ rest }: Pick<Args, 'rest'>, index = 0): string {
  try {
    return repoRoot(resolve(rest[index] ?? '.'))
  } catch (error) {
    throw new Refusal((error as Error).message)
  }
}
