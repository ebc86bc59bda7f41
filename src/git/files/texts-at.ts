import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { LruCache } from '../../base/lru-cache.ts'
import { gitSync, MAX_OUTPUT } from '../run/run-git.ts'
import { blobOf } from './blobs.ts'
import { treeAt } from './tree.ts'

// By blob id: worktrees with different bases have most files in common.
const texts = new LruCache<string>(16 * 1024 * 1024)

// Saves allocating a buffer for most files.
const shared = Buffer.allocUnsafe(256 * 1024)

/** Returns the texts by path, without missing files. */
export function textsAt(repo: string, revision: string, paths: Iterable<string>): Map<string, string> {
  const tree = treeAt(repo, revision)
  const wanted = Array.from(new Set(paths), (path) => ({ path, blob: tree?.get(path) }))
  const found = readBlobs(repo, new Map(wanted.flatMap(({ path, blob }) => (blob ? [[blob, path]] : []))))
  return new Map(
    wanted.flatMap(({ path, blob = '' }) => {
      const text = found.get(blob)
      return text === undefined ? [] : [[path, text]]
    }),
  )
}

/** `paths` has the path of each blob, by id. Git only reads what is neither cached nor in the worktree. */
function readBlobs(repo: string, paths: ReadonlyMap<string, string>): Map<string, string> {
  const found = new Map<string, string>()
  let left: string[] = []
  for (const [blob, path] of paths) {
    const text = blobText(repo, path, blob)
    if (text === undefined) left.push(blob)
    else found.set(blob, text)
  }
  while (left.length > 0) {
    const read = parseObjects(
      gitSync(repo, ['cat-file', '--batch'], {
        input: left.map((blob) => `${blob}\n`).join(''),
        output: 'bytes',
        onFailure: 'output',
      }),
    )
    for (const [n, text] of read.entries())
      if (text !== undefined) found.set(left[n]!, texts.keep(left[n]!, text, text.length))
    // Git's output may be cut off. A file that is too large on its own counts as missing.
    left = left.slice(read.length || 1)
  }
  return found
}

/** Returns undefined if the blob is neither cached nor at this path of the worktree. */
export const blobText = (repo: string, path: string, blob: string): string | undefined =>
  texts.get(blob) ?? textInWorktree(repo, path, blob)

/** Like `blobText`, but reads the blob with git if necessary. Undefined if it doesn't exist. */
export const storedText = (repo: string, path: string, blob: string): string | undefined =>
  readBlobs(repo, new Map([[blob, path]])).get(blob)

export const isTextOf = (blob: string, text: string): boolean =>
  texts.get(blob) === text || blobOf(text, blob.length) === blob

/** Git takes many times longer to unpack a file. */
function textInWorktree(repo: string, path: string, blob: string): string | undefined {
  const bytes = readBytes(join(repo, path))
  if (!bytes || blobOf(bytes, blob.length) !== blob) return undefined
  const text = bytes.toString()
  return texts.keep(blob, text, text.length)
}

/** The result is only valid until the next call, which may reuse the buffer. */
function readBytes(file: string): Buffer | undefined {
  let opened: number | undefined
  try {
    // Opening a pipe would otherwise block forever.
    opened = openSync(file, constants.O_RDONLY | constants.O_NONBLOCK)
    const { size } = fstatSync(opened)
    if (size > MAX_OUTPUT) return undefined
    const bytes = size > shared.length ? Buffer.allocUnsafe(size) : shared
    return bytes.subarray(0, readSync(opened, bytes, 0, size, 0))
  } catch {
    return undefined
  } finally {
    if (opened !== undefined) closeSync(opened)
  }
}

/**
 * Returns the texts in the requested order; undefined for a missing object. Leaves out an incomplete one at the end.
 */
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
