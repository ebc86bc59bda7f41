import { gitOrThrow, gitSucceeds } from '../run/run-git.ts'
import { branchRef, originRef } from './refs.ts'

// Both sides are full refs: a name that the other side chose can then pass neither for an option nor for another ref.

/** Brings origin's copy of a branch up to date, also after it was rewritten, and tells whether that worked. */
export function fetchBranch(repo: string, branch: string): Promise<boolean> {
  return gitSucceeds(repo, ['fetch', '--quiet', 'origin', `+${branchRef(branch)}:${originRef(branch)}`])
}

/** Moves a local branch forward to origin's. Git declines while it is checked out anywhere, or has commits of its own. */
export function fastForward(repo: string, branch: string): Promise<boolean> {
  return gitSucceeds(repo, ['fetch', '--quiet', 'origin', `${branchRef(branch)}:${branchRef(branch)}`])
}

/** Fetches any ref of origin's into a ref of our own, whatever that held; throws git's failure. */
export async function fetchRef(repo: string, from: string, into: string): Promise<void> {
  await gitOrThrow(repo, ['fetch', '--quiet', 'origin', `+${from}:${into}`])
}
