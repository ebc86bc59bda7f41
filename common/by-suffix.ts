/**
 * The one file that an absolute path means in this list, wherever the path's own checkout lies: the one that ends with the
 * fewest of its last names that leave no choice. Null when none or several do.
 */
export function bySuffix(path: string, files: Iterable<string>): string | null {
  const names = path.split('/').filter(Boolean)
  let found = [...files]
  for (let last = 1; last <= names.length; last++) {
    const end = names.slice(-last).join('/')
    found = found.filter((file) => file === end || file.endsWith(`/${end}`))
    if (found.length < 2) return found[0] ?? null
  }
  return null
}
