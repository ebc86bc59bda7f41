/** Puts an item into a set, or takes it out when it is there. Gives whether it is there now. */
export function toggle<T>(set: Set<T>, item: T): boolean {
  if (set.delete(item)) return false
  set.add(item)
  return true
}
