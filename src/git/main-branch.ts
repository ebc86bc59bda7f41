import { branchRef, originRef } from './refs.ts'
import { gitAsync } from './run-git.ts'

const NAME_OF = ['rev-parse', '--verify', '--quiet', '--symbolic-full-name']

/** The name of the branch that work merges into: origin's default branch, else `main` when there is one, else `master`. */
export async function mainBranch(repo: string): Promise<string> {
  // Nothing once that branch is gone: git goes on naming it after origin gave its default branch another name.
  const atOrigin = (await gitAsync(repo, [...NAME_OF, originRef('HEAD')])).trim()
  if (atOrigin) return atOrigin.replace(originRef(''), '')
  return (await gitAsync(repo, ['rev-parse', '--verify', '--quiet', branchRef('main')])) ? 'main' : 'master'
}
