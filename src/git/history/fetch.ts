import { succeeds } from '../../../common/attempt.ts'
import { GitError, git } from '../run/run-git.ts'
import { branchRef, originRef } from './refs.ts'

/** The exit status of `git ls-remote --exit-code` if the remote doesn't have the ref. */
const NO_MATCH = 2

// Full refs can't be mistaken for an option or another ref, whatever a branch is called.

/** Updates `origin/<branch>`, even if its history was rewritten. Returns whether that worked. */
export function fetchBranch(repo: string, branch: string): Promise<boolean> {
  return succeeds(fetchRef(repo, branchRef(branch), originRef(branch)))
}

/** Returns false if the local branch is checked out or has commits of its own. */
export function fastForward(repo: string, branch: string): Promise<boolean> {
  return succeeds(git(repo, ['fetch', '--quiet', 'origin', `${branchRef(branch)}:${branchRef(branch)}`]))
}

/** Whether origin has a ref, such as `refs/heads/main`. Throws git's error if origin can't be reached. */
export async function isOnOrigin(repo: string, ref: string): Promise<boolean> {
  try {
    await git(repo, ['ls-remote', '--exit-code', 'origin', ref])
    return true
  } catch (error) {
    if (error instanceof GitError && error.code === NO_MATCH) return false
    throw error
  }
}

/** Overwrites the local ref `into`. Throws git's error. */
export async function fetchRef(repo: string, from: string, into: string): Promise<void> {
  await git(repo, ['fetch', '--quiet', 'origin', `+${from}:${into}`])
}
