import { LruCache } from '../../base/lru-cache.ts'
import { git, IN_CHECKS } from '../run/run-git.ts'

// By repository and arguments.
const answers = new LruCache<string>(8 * 1024 * 1024)

/**
 * Commits must be given by their full ids, so that git's output never changes. Empty output isn't cached, because it
 * may mean a failure.
 */
export async function gitCached(repo: string, args: readonly string[]): Promise<string> {
  const name = JSON.stringify([repo, ...args])
  const known = answers.get(name)
  if (known) return known
  const answer = await git(repo, args, { ...IN_CHECKS, onFailure: 'no' })
  return answer && answers.keep(name, answer, answer.length)
}
