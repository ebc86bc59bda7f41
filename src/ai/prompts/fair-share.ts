const LEAST_SHARE = 1500

/** Returns the maximum length of each text in a budget, so that short ones are included in full. */
export function fairShare(sizes: readonly number[], budget: number): number {
  let left = budget
  for (const [at, size] of sizes.toSorted((a, b) => a - b).entries()) {
    const even = left / (sizes.length - at)
    if (size > even) return Math.max(Math.floor(even), LEAST_SHARE)
    left -= size
  }
  return Number.POSITIVE_INFINITY
}
