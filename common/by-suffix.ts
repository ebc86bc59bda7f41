import { groupBy } from './group-by.ts'

const indexes = new WeakMap<ReadonlySet<string>, ReadonlyMap<string, readonly string[]>>()

/** Files by their names: whoever looks for a path needn't go through them all. A set is read once, and stays as it is. */
function byName(files: ReadonlySet<string>): ReadonlyMap<string, readonly string[]> {
  const known = indexes.get(files)
  if (known) return known
  const index = groupBy([...files], nameIn)
  indexes.set(files, index)
  return index
}

const nameIn = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/** The files whose last names are these: "b/c.ts" is the end of "a/b/c.ts", and not of "ab/c.ts". */
export function filesEnding(end: string, files: ReadonlySet<string>): readonly string[] {
  const alike = byName(files).get(nameIn(end)) ?? []
  return end.includes('/') ? alike.filter((file) => file === end || file.endsWith(`/${end}`)) : alike
}

/**
 * The one file that an absolute path means in this list, wherever the path's own checkout lies: the one that ends with the
 * fewest of its last names that leave no choice. Null when none or several do.
 */
export function bySuffix(path: string, files: ReadonlySet<string>): string | null {
  const names = path.split('/').filter(Boolean)
  for (let last = 1; last <= names.length; last++) {
    const found = filesEnding(names.slice(-last).join('/'), files)
    if (found.length < 2) return found[0] ?? null
  }
  return null
}
