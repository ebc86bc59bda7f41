/** The first answer that any of the items gives, in their order; those after it aren't asked. */
export function firstFound<T, Found>(items: Iterable<T>, find: (item: T) => Found | undefined): Found | undefined {
  for (const item of items) {
    const found = find(item)
    if (found !== undefined) return found
  }
  return undefined
}
