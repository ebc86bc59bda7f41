import { LruCache } from '../../base/lru-cache.ts'
import { gitWithTimeout } from '../run/run-git.ts'

// In characters.
const answers = new LruCache<string>(8 * 1024 * 1024)

/**
 * Asks git about commits that are given by their full ids: what it says of them never changes. An empty answer may be a
 * failure, so it is asked for again.
 */
export async function gitCached(repo: string, args: readonly string[]): Promise<string> {
  const name = JSON.stringify([repo, ...args])
  const known = answers.get(name)
  if (known) return known
  const answer = await gitWithTimeout(repo, args, { allowNo: true })
  return answer && answers.keep(name, answer, answer.length)
}
