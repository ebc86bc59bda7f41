import { gitWithTimeout } from '../run/run-git.ts'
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
    ? (await gitWithTimeout(repo, [...NAME_OF, originRef('HEAD')], { allowNo: true })).trim()
    : ''
  return (
    usualMain(branches, atOrigin) ??
    ((await gitWithTimeout(repo, ['symbolic-ref', '--quiet', '--short', 'HEAD'], { allowNo: true })).trim() || 'master')
  )
}
