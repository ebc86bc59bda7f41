import { git, IN_CHECKS } from '../run/run-git.ts'
import { readBranches } from './branches.ts'
import { originRef, usualMain } from './refs.ts'

const NAME_OF = ['rev-parse', '--verify', '--quiet', '--symbolic-full-name']

/**
 * Returns origin's default branch, or else a branch with a usual name, or else the branch of the main checkout. Pass `read`
 * if the branches have been read already.
 */
export async function mainBranch(repo: string, read?: ReadonlyMap<string, string>): Promise<string> {
  const branches = read ?? (await readBranches(repo))
  // Git still names the old default branch after origin has renamed it, but no longer lists `origin/HEAD`.
  const atOrigin = branches.has(originRef('HEAD'))
    ? (await git(repo, [...NAME_OF, originRef('HEAD')], { ...IN_CHECKS, onFailure: 'no' })).trim()
    : ''
  return (
    usualMain(branches, atOrigin) ??
    ((await git(repo, ['symbolic-ref', '--quiet', '--short', 'HEAD'], { ...IN_CHECKS, onFailure: 'no' })).trim() ||
      'master')
  )
}
