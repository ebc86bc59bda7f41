import { groupBy } from './group-by.ts'

const indexes = new WeakMap<ReadonlySet<string>, ReadonlyMap<string, readonly string[]>>()

/** Returns the paths by file name, so that lookups don't scan the whole set. Cached by set, which must not change. */
function byName(files: ReadonlySet<string>): ReadonlyMap<string, readonly string[]> {
  const known = indexes.get(files)
  if (known) return known
  const index = groupBy([...files], nameIn)
  indexes.set(files, index)
  return index
}

const nameIn = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/** Returns the paths that end with these segments: "b/c.ts" matches "a/b/c.ts", but not "ab/c.ts". */
export function filesEnding(end: string, files: ReadonlySet<string>): readonly string[] {
  const alike = byName(files).get(nameIn(end)) ?? []
  return end.includes('/') ? alike.filter((file) => file === end || file.endsWith(`/${end}`)) : alike
}

/**
 * Finds the file that an absolute path from any checkout refers to. Compares as many trailing segments as it takes to
 * get a single match; returns null if there is none.
 */
export function bySuffix(path: string, files: ReadonlySet<string>): string | null {
  const names = path.split('/').filter(Boolean)
  for (let last = 1; last <= names.length; last++) {
    const found = filesEnding(names.slice(-last).join('/'), files)
    if (found.length < 2) return found[0] ?? null
  }
  return null
}
