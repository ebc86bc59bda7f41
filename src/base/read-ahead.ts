/** Reads several items side by side, and gives each with its result in the order of the items. */
export async function* readAhead<Item, Result>(
  items: readonly Item[],
  atOnce: number,
  read: (item: Item) => Promise<Result>,
): AsyncGenerator<[Item, Result]> {
  const results: Promise<Result>[] = []
  for (const [nth, item] of items.entries()) {
    for (const next of items.slice(results.length, nth + atOnce)) {
      const result = read(next)
      // It fails when its turn comes; until then the failure must not count as one that nobody handles.
      result.catch(() => {})
      results.push(result)
    }
    yield [item, await results[nth]!]
  }
}
