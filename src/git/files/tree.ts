import { LruCache } from '../../base/lru-cache.ts'
import { commitOf, isCommitId } from '../history/refs.ts'
import { parseListing } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'

/** What a commit holds, by path: the id of each file's blob, '' for another repository. */
export interface Tree extends ReadonlyMap<string, string> {
  /** Whose blob only names the place to which they lead. */
  readonly links: ReadonlySet<string>
  /** Files that may be run. */
  readonly programs: ReadonlySet<string>
}

// In characters.
const trees = new LruCache<Tree>(64 * 1024 * 1024)

/** The files of a commit, given by its whole id; throws git's failure. */
export function treeOf(repo: string, commit: string): Tree {
  const known = trees.get(commit)
  if (known) return known
  const listing = gitSync(repo, ['ls-tree', '-r', '-z', commit])
  return trees.keep(commit, parseTree(listing), listing.length)
}

/** The same for any revision; undefined when it names no commit or git can't tell. */
export function treeAt(repo: string, revision: string): Tree | undefined {
  const commit = commitOf(repo, revision)
  try {
    return isCommitId(commit) ? treeOf(repo, commit) : undefined
  } catch {
    return undefined
  }
}

/** Every file in the commit that `base` names; none when it names no commit. */
export const listBaseFiles = (repo: string, base: string): string[] => [...(treeAt(repo, base)?.keys() ?? [])]

/** Reads what `git ls-tree -r -z` prints. */
export function parseTree(listing: string): Tree {
  const links = new Set<string>()
  const programs = new Set<string>()
  const blobs = parseListing(listing).map((entry): [string, string] => {
    const [, mode, type, id = '', path = ''] = /^(\d+) (\w+) (\w+)\t([\s\S]+)$/.exec(entry) ?? []
    if (mode === '120000') links.add(path)
    if (mode === '100755') programs.add(path)
    return [path, type === 'blob' ? id : '']
  })
  return Object.assign(new Map(blobs), { links, programs })
}
