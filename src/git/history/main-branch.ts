import { gitWithTimeout } from '../run/run-git.ts'
import { readBranches } from './branches.ts'
import { branchRef, originRef } from './refs.ts'

const NAME_OF = ['rev-parse', '--verify', '--quiet', '--symbolic-full-name']

/**
 * The name of the branch that work merges into: origin's default branch, else `main` or `master`, whichever is there, else
 * the one that the main checkout is on. Whoever has read the branches gives them.
 */
export async function mainBranch(repo: string, read?: ReadonlyMap<string, string>): Promise<string> {
  const branches = read ?? (await readBranches(repo))
  // Not listed once that branch is gone: git goes on naming it after origin gave its default branch another name.
  const atOrigin =
    branches.has(originRef('HEAD')) &&
    (await gitWithTimeout(repo, [...NAME_OF, originRef('HEAD')], { allowNo: true })).trim()
  if (atOrigin) return atOrigin.replace(originRef(''), '')
  const usual = ['main', 'master'].find((name) => branches.has(branchRef(name)))
  return (
    usual ??
    ((await gitWithTimeout(repo, ['symbolic-ref', '--quiet', '--short', 'HEAD'], { allowNo: true })).trim() || 'master')
  )
}
