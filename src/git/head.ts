import { parseLine } from './listing.ts'
import { branchRef } from './refs.ts'
import { gitAsync } from './run-git.ts'

/** The commit checked out in a worktree; '' before the first one. */
export async function headCommit(worktree: string): Promise<string> {
  return (await gitAsync(worktree, ['rev-parse', '--verify', '--quiet', 'HEAD'])).trim()
}

/** The same with the branch, which is absent when HEAD is detached. */
export async function readHead(worktree: string): Promise<{ head: string; branch?: string }> {
  const [head, ref] = await Promise.all([headCommit(worktree), gitAsync(worktree, ['symbolic-ref', '--quiet', 'HEAD'])])
  const branch = parseLine(ref).replace(branchRef(''), '')
  return { head, ...(branch && { branch }) }
}
