import { parseLine } from '../run/listing.ts'
import { git } from '../run/run-git.ts'

/** Returns '' if there is none. */
export async function originUrl(repo: string): Promise<string> {
  return parseLine(await git(repo, ['remote', 'get-url', 'origin'], { onFailure: 'empty' }))
}
