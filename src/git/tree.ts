import { Memory } from '../base/memory.ts'
import { parseListing } from './listing.ts'
import { git } from './run-git.ts'

/** What a commit holds, by path: the id of each file's blob, '' for another repository. */
export type Tree = ReadonlyMap<string, string>

// In characters.
const trees = new Memory<Tree>(64 * 1024 * 1024)

/** The files of a commit, given by its whole id; throws git's failure. */
export function treeOf(repo: string, commit: string): Tree {
  const known = trees.get(commit)
  if (known) return known
  const listing = git(repo, ['ls-tree', '-r', '-z', commit])
  return trees.keep(commit, parseTree(listing), listing.length)
}

/** Reads what `git ls-tree -r -z` prints. */
export function parseTree(listing: string): Tree {
  return new Map(
    parseListing(listing).map((entry) => {
      const [, type, id = '', path = ''] = /^\d+ (\w+) (\w+)\t([\s\S]+)$/.exec(entry) ?? []
      return [path, type === 'blob' ? id : '']
    }),
  )
}
