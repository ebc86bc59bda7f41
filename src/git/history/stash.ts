import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { attempt } from '../../../common/attempt.ts'
import { gitFolder, sharedFolder } from '../worktree/git-folder.ts'

/**
 * Returns when edits of a branch were last stashed, in milliseconds, or 0 if none are in the stash. Without a branch, it
 * looks for edits of a detached HEAD.
 */
export function stashedAt(worktree: string, branch = '(no branch)'): number {
  // All worktrees share the stash.
  const log = join(sharedFolder(gitFolder(worktree)), 'logs/refs/stash')
  const entries = (attempt(() => readFileSync(log, 'utf8')) ?? '').split('\n')
  const isOwn = (entry: string) => ['WIP on', 'On'].some((start) => entry.includes(`\t${start} ${branch}: `))
  const [, seconds = 0] = / (\d+) [+-]\d+\t/.exec(entries.findLast(isOwn) ?? '') ?? []
  return Number(seconds) * 1000
}
