import { parseLine } from '../run/listing.ts'
import { git } from '../run/run-git.ts'
import { branchRef, refCommit } from './refs.ts'

/** Returns '' before the first commit. */
export function headCommit(worktree: string): Promise<string> {
  return refCommit(worktree, 'HEAD')
}

/** `branch` is missing if HEAD is detached. */
export async function readHead(worktree: string): Promise<{ head: string; branch?: string }> {
  const [head, ref] = await Promise.all([
    headCommit(worktree),
    git(worktree, ['symbolic-ref', '--quiet', 'HEAD'], { onFailure: 'empty' }),
  ])
  const branch = parseLine(ref).replace(branchRef(''), '')
  return { head, ...(branch && { branch }) }
}
