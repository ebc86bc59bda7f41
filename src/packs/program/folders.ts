/*
 * Finds the files below a folder, the names directly in it and the files that match a glob, all
 * from one sorted list of paths. The names and the glob matches both build on the search below a
 * folder. A glob becomes a regular expression, and only files below its leading folders without
 * wildcards are tested.
 */
import { once, oncePer } from '../../../common/once.ts'
import type { FileList } from '../contract.ts'

/** The files of the repository, for code that loads all modules of a folder. */
export interface Folders {
  /** Returns all files below a folder. */
  below(folder: string): readonly string[]
  /** Returns the names of files and folders in a folder. */
  names(folder: string): readonly string[]
}

export const foldersOf = oncePer((files: FileList): Folders => {
  const sorted = once(() => [...files].sort())
  const below = (folder: string) => {
    if (folder === '' || folder === '.') return sorted()
    const start = `${folder}/`
    const all = sorted()
    // Finds the first path that isn't less than `start`; sorting keeps the paths with this prefix
    // together. For `b` in a/x, b/y, b/z, c the range is 1 to 3.
    let [low, high] = [0, all.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (all[middle]! < start) low = middle + 1
      else high = middle
    }
    let end = low
    while (end < all.length && all[end]!.startsWith(start)) end++
    return all.slice(low, end)
  }
  return {
    below,
    names: (folder) => {
      const length = folder === '' || folder === '.' ? 0 : folder.length + 1
      return [...new Set(below(folder).map((file) => file.slice(length).replace(/\/.*/s, '')))]
    },
  }
})

const MOST_FILES = 500

/** Returns the files that a path with stars and alternatives means. */
export function filesLike(folders: Folders, glob: string): readonly string[] {
  const pattern = globPattern(glob)
  return pattern
    ? folders
        .below(glob.replace(/\/?[^/]*[*{[?].*/s, ''))
        .filter((each) => pattern.test(each))
        .slice(0, MOST_FILES)
    : []
}

const MOST_STARS = 4

function globPattern(glob: string): RegExp | undefined {
  // Many stars can make a regular expression backtrack for very long. A run such as `**` counts as
  // one.
  if (glob.length > 300 || (glob.match(/\*+/g)?.length ?? 0) > MOST_STARS) return undefined
  const source = glob.replace(/\*\*\/?|\*|\?|\[!?[\w-]+\]|[{}(),|]|[@+?!](?=\()|[.+^$[\]\\]/g, (sign) => {
    if (sign.startsWith('**')) return '(?:.*/)?'
    if (sign === '*') return '[^/]*'
    if (sign === '?') return '[^/]'
    if (sign === '{' || sign === '(') return '(?:'
    if (sign === '}' || sign === ')') return ')'
    if (sign === ',' || sign === '|') return '|'
    if (sign.length > 1) return sign.replace('!', '^')
    return /[@+?!]/.test(sign) ? '' : `\\${sign}`
  })
  // An unclosed group, as in `{a`, makes the constructor throw; `filesLike` then returns an empty
  // list.
  try {
    return new RegExp(`^${source}$`)
  } catch {
    return undefined
  }
}
