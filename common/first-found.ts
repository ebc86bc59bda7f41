/** Returns the first result of `find` that isn't undefined, and skips the remaining items. */
export function firstFound<T, Found>(items: Iterable<T>, find: (item: T) => Found | undefined): Found | undefined {
  for (const item of items) {
    const found = find(item)
    if (found !== undefined) return found
  }
  return undefined
}
