import { parseLine } from './listing.ts'
import { branchRef } from './refs.ts'
import { gitAsync } from './run-git.ts'

/** The commit checked out in a worktree, '' before the first one; and its branch, absent when HEAD is detached. */
export async function readHead(worktree: string): Promise<{ head: string; branch?: string }> {
  const [head, ref] = await Promise.all([
    gitAsync(worktree, ['rev-parse', '--verify', '--quiet', 'HEAD']),
    gitAsync(worktree, ['symbolic-ref', '--quiet', 'HEAD']),
  ])
  const branch = parseLine(ref).replace(branchRef(''), '')
  return { head: head.trim(), ...(branch && { branch }) }
}
