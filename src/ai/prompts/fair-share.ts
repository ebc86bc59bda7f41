const LEAST_SHARE = 1500

/** The most that one text may take of a budget, so that what is short goes in whole. */
export function fairShare(sizes: readonly number[], budget: number): number {
  let left = budget
  for (const [at, size] of sizes.toSorted((a, b) => a - b).entries()) {
    const even = left / (sizes.length - at)
    if (size > even) return Math.max(Math.floor(even), LEAST_SHARE)
    left -= size
  }
  return Number.POSITIVE_INFINITY
}
