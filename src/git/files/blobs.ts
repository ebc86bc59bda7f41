import { createHash } from 'node:crypto'
import { attempt } from '../../../common/attempt.ts'
import { parseListing } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'

/** Returns blob ids by path. Leaves out changed files, and those that git was told not to check. Empty if git fails. */
export function unchangedBlobs(repo: string, globs: readonly string[]): Map<string, string> {
  // Lists all files, and the changed ones a second time. So a part of the output would be wrong.
  const args = ['ls-files', '--stage', '--modified', '-v', '-z', '--', ...globs]
  return parseUnchanged(attempt(() => gitSync(repo, args)) ?? '')
}

/** Parses the output of `git ls-files --stage --modified -v -z`. */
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

/** Computes git's id for this content. `length` is 40 or 64, like that of the repository's other ids. */
export function blobOf(content: string | Buffer, length: number): string {
  const hash = createHash(length === 64 ? 'sha256' : 'sha1')
  return hash
    .update(`blob ${Buffer.byteLength(content)}\0`)
    .update(content)
    .digest('hex')
}
