import { parseLine } from '../run/listing.ts'
import { gitOrEmpty } from '../run/run-git.ts'

/** The address of a repository's origin; '' without one. */
export async function originUrl(repo: string): Promise<string> {
  return parseLine(await gitOrEmpty(repo, ['remote', 'get-url', 'origin']))
}
