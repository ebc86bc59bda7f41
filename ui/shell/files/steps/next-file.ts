/**
 * The file to go to from `current`, the next (1) or the previous (-1) one that `counts`. With `around` the search goes
 * on at the other end.
 */
export function nextFile(
  order: readonly string[],
  current: string | undefined,
  step: 1 | -1,
  counts: (path: string) => boolean,
  around: boolean,
): string | undefined {
  const at = current === undefined ? -1 : order.indexOf(current)
  const way = step > 0 ? order : order.toReversed()
  // From nowhere every file lies ahead, and none behind.
  const passed = step > 0 ? at + 1 : order.length - Math.max(at, 0)
  const found = way.slice(passed).find(counts)
  return found ?? (around ? way.find(counts) : undefined)
}
