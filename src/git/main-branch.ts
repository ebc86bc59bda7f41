import { branchRef, originRef } from './refs.ts'
import { gitAsync } from './run-git.ts'

/** The name of the branch that work merges into: origin's default branch, else `main` when there is one, else `master`. */
export async function mainBranch(repo: string): Promise<string> {
  const atOrigin = (await gitAsync(repo, ['symbolic-ref', '--quiet', originRef('HEAD')])).trim()
  if (atOrigin) return atOrigin.replace(originRef(''), '')
  return (await gitAsync(repo, ['rev-parse', '--verify', '--quiet', branchRef('main')])) ? 'main' : 'master'
}
