import { parseLine } from '../run/listing.ts'
import { gitOrEmpty } from '../run/run-git.ts'
import { branchRef, refCommit } from './refs.ts'

/** The commit checked out in a worktree; '' before the first one. */
export function headCommit(worktree: string): Promise<string> {
  return refCommit(worktree, 'HEAD')
}

/** The same with the branch, which is absent when HEAD is detached. */
export async function readHead(worktree: string): Promise<{ head: string; branch?: string }> {
  const [head, ref] = await Promise.all([
    headCommit(worktree),
    gitOrEmpty(worktree, ['symbolic-ref', '--quiet', 'HEAD']),
  ])
  const branch = parseLine(ref).replace(branchRef(''), '')
  return { head, ...(branch && { branch }) }
}
