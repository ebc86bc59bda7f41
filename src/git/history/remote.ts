import { parseLine } from '../run/listing.ts'
import { gitOrEmpty } from '../run/run-git.ts'

/** Returns '' if there is none. */
export async function originUrl(repo: string): Promise<string> {
  return parseLine(await gitOrEmpty(repo, ['remote', 'get-url', 'origin']))
}
