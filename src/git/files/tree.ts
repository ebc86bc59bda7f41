import { oncePer } from '../../../common/once.ts'
import { LruCache } from '../../base/lru-cache.ts'
import { commitOf, isCommitId } from '../history/refs.ts'
import { parseListing } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'

/** Blob ids by path; '' for a nested repository. */
export interface Tree extends ReadonlyMap<string, string> {
  /** Symbolic links, whose blobs contain the target path. */
  readonly links: ReadonlySet<string>
  /** Executable files. */
  readonly programs: ReadonlySet<string>
}

// By commit id.
const trees = new LruCache<Tree>(64 * 1024 * 1024)

/** `commit` is a full id. Throws git's error. */
export function treeOf(repo: string, commit: string): Tree {
  const known = trees.get(commit)
  if (known) return known
  const listing = gitSync(repo, ['ls-tree', '-r', '-z', commit])
  return trees.keep(commit, parseTree(listing), listing.length)
}

/** Returns undefined if the revision names no commit, or git fails. */
export function treeAt(repo: string, revision: string): Tree | undefined {
  const commit = commitOf(repo, revision)
  try {
    return isCommitId(commit) ? treeOf(repo, commit) : undefined
  } catch {
    return undefined
  }
}

const pathsIn = oncePer((tree: Tree) => [...tree.keys()])

/** Returns the same object for the same commit, and an empty list if `base` names none. */
export function listBaseFiles(repo: string, base: string): readonly string[] {
  const tree = treeAt(repo, base)
  return tree ? pathsIn(tree) : []
}

/** Parses the output of `git ls-tree -r -z`. */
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
