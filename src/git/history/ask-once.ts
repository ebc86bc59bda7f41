import { Memory } from '../../base/memory.ts'
import { askGit } from '../run/run-git.ts'

// In characters.
const answers = new Memory<string>(8 * 1024 * 1024)

/**
 * Asks git about commits that are given by their full ids: what it says of them never changes. An empty answer may be a
 * failure, so it is asked for again.
 */
export async function askOnce(repo: string, args: readonly string[]): Promise<string> {
  const name = JSON.stringify([repo, ...args])
  const known = answers.get(name)
  if (known) return known
  const answer = await askGit(repo, args, { allowNo: true })
  return answer && answers.keep(name, answer, answer.length)
}
