import { createHash } from 'node:crypto'
import { parseListing } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'

/**
 * The blob of each tracked file that stands in the worktree as the index has it: the same id means the same text, in every
 * worktree. Files that are changed, and those git was told not to look at, are left out; so is everything on a failure.
 */
export function unchangedBlobs(repo: string, globs: readonly string[]): Map<string, string> {
  // One listing of all files, and of the changed ones once more.
  const args = ['ls-files', '--stage', '--modified', '-v', '-z', '--', ...globs]
  return parseUnchanged(gitSync(repo, args, { allowFail: true }))
}

/** Reads what `git ls-files --stage --modified -v -z` prints. */
export function parseUnchanged(text: string): Map<string, string> {
  const blobs = new Map<string, string>()
  const changed: string[] = []
  for (const entry of parseListing(text)) {
    const [, tag, blob = '', path = ''] = /^(\w) (?:100\d+ (\w+) 0)?[^\t]*\t([\s\S]+)$/.exec(entry) ?? []
    if (tag === 'H' && blob) blobs.set(path, blob)
    else changed.push(path)
  }
  for (const path of changed) blobs.delete(path)
  return blobs
}

/** The id that git gives to a file of this content; ids have one of two lengths. */
export function blobOf(content: string | Buffer, length: number): string {
  const hash = createHash(length === 64 ? 'sha256' : 'sha1')
  return hash
    .update(`blob ${Buffer.byteLength(content)}\0`)
    .update(content)
    .digest('hex')
}
