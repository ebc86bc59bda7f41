import { gitOrThrow, gitSucceeds } from '../run/run-git.ts'
import { branchRef, originRef } from './refs.ts'

// Full refs can't be mistaken for an option or another ref, whatever a branch is called.

/** Updates `origin/<branch>`, even if its history was rewritten. Returns whether that worked. */
export function fetchBranch(repo: string, branch: string): Promise<boolean> {
  return gitSucceeds(repo, ['fetch', '--quiet', 'origin', `+${branchRef(branch)}:${originRef(branch)}`])
}

/** Returns false if the local branch is checked out or has commits of its own. */
export function fastForward(repo: string, branch: string): Promise<boolean> {
  return gitSucceeds(repo, ['fetch', '--quiet', 'origin', `${branchRef(branch)}:${branchRef(branch)}`])
}

/** Overwrites the local ref `into`. Throws git's error. */
export async function fetchRef(repo: string, from: string, into: string): Promise<void> {
  await gitOrThrow(repo, ['fetch', '--quiet', 'origin', `+${from}:${into}`])
}
