import { parseLine } from '../run/listing.ts'
import { gitAsync } from '../run/run-git.ts'

/** The address of a repository's origin; '' without one. */
export async function originUrl(repo: string): Promise<string> {
  return parseLine(await gitAsync(repo, ['remote', 'get-url', 'origin']))
}
