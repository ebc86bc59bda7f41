import { parseListing } from '../run/listing.ts'
import { gitAsync } from '../run/run-git.ts'

// A command can take only so many.
const PATHS_AT_ONCE = 200

/** Those of the paths for which the repository sets an attribute; none when git can't tell. */
export async function pathsWith(repo: string, attribute: string, paths: readonly string[]): Promise<Set<string>> {
  const found = new Set<string>()
  for (let at = 0; at < paths.length; at += PATHS_AT_ONCE) {
    const args = ['check-attr', '-z', attribute, '--', ...paths.slice(at, at + PATHS_AT_ONCE)]
    for (const path of parseSet(await gitAsync(repo, args))) found.add(path)
  }
  return found
}

/** Reads what `git check-attr -z` prints for one attribute: each path with the attribute's name and value. */
export function parseSet(text: string): string[] {
  const fields = parseListing(text)
  return fields.filter((_, at) => at % 3 === 0 && ['set', 'true'].includes(fields[at + 2]!))
}
