/** Adds an item to a set, or removes it if it is there. Returns whether the set contains it now. */
export function toggle<T>(set: Set<T>, item: T): boolean {
  if (set.delete(item)) return false
  set.add(item)
  return true
}
