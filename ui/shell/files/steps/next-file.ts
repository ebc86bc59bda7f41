/**
 * Returns the next (1) or previous (-1) file after `current` for which `counts` returns true. With `around`, the search
 * continues at the other end.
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
  // Without a current file, all files are ahead and none is behind.
  const passed = step > 0 ? at + 1 : order.length - Math.max(at, 0)
  const found = way.slice(passed).find(counts)
  return found ?? (around ? way.find(counts) : undefined)
}
