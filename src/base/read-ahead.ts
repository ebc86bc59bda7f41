/** Reads at most `atOnce` items in parallel, and yields them in order with their results. */
export async function* readAhead<Item, Result>(
  items: readonly Item[],
  atOnce: number,
  read: (item: Item) => Promise<Result>,
): AsyncGenerator<[Item, Result]> {
  const results: Promise<Result>[] = []
  for (const [nth, item] of items.entries()) {
    for (const next of items.slice(results.length, nth + atOnce)) {
      const result = read(next)
      // The error is thrown when the item's turn comes. Until then it mustn't count as unhandled.
      result.catch(() => {})
      results.push(result)
    }
    yield [item, await results[nth]!]
  }
}
