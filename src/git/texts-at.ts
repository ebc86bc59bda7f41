import { gitBytesFor } from './run-git.ts'

/** The texts of files in a commit, read in one go; those it doesn't have are left out. */
export function textsAt(repo: string, commit: string, paths: Iterable<string>): Map<string, string> {
  const texts = new Map<string, string>()
  // Git reads a name a line.
  let left = [...paths].filter((path) => !path.includes('\n'))
  while (left.length > 0) {
    const input = left.map((path) => `${commit}:${path}\n`).join('')
    const found = parseObjects(gitBytesFor(repo, ['cat-file', '--batch'], input))
    for (const [n, text] of found.entries()) if (text !== undefined) texts.set(left[n]!, text)
    // Git's output may end early, at the most we take; a file that doesn't fit even alone counts as missing.
    left = left.slice(found.length || 1)
  }
  return texts
}

/** Reads the whole objects that `git cat-file --batch` printed, one for each name it was given; undefined for a missing one. */
export function parseObjects(output: Buffer): (string | undefined)[] {
  const found: (string | undefined)[] = []
  for (let at = 0; at < output.length; ) {
    const end = output.indexOf('\n', at)
    if (end === -1) break
    const [, type, size] = /^[0-9a-f]+ (\w+) (\d+)$/.exec(output.toString('latin1', at, end)) ?? []
    const start = end + 1
    const next = size === undefined ? start : start + Number(size) + 1
    if (next > output.length) break
    found.push(type === 'blob' ? output.toString('utf8', start, next - 1) : undefined)
    at = next
  }
  return found
}
