/** Pseudorandom values, which are the same in each run. */
export interface Random {
  /** Returns a number from 0 to 1, excluding 1. */
  next(): number
  /** Returns an integer from 0 to `most`, excluding `most`. */
  below(most: number): number
  between(least: number, most: number): number
  of<T>(list: readonly T[]): T
  /** Returns a size as in real codebases: half of them are below `median`, and a few are many times larger. */
  size(median: number, most: number): number
}

export function seeded(seed: number): Random {
  let state = seed
  const next = () => {
    // Marsaglia's xorshift with 32 bits.
    state ^= state << 13
    state ^= state >>> 17
    state ^= state << 5
    return (state >>> 0) / 2 ** 32
  }
  const below = (most: number) => Math.floor(next() * most)
  return {
    next,
    below,
    between: (least, most) => least + below(most - least + 1),
    of: (list) => list[below(list.length)]!,
    size(median, most) {
      const normal = Math.sqrt(-2 * Math.log(1 - next())) * Math.cos(2 * Math.PI * next())
      return Math.min(most, Math.max(3, Math.round(median * Math.exp(normal))))
    },
  }
}
