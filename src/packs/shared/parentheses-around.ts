import { oncePer } from '../../../common/once.ts'
import type { Code } from './code.ts'

type Pair = readonly [open: number, close: number]

/** Returns a function for the innermost parentheses around a position. */
export const parenthesesAround = oncePer(({ bare, pair }: Code): ((index: number) => Pair | undefined) => {
  const pairs = Array.from(pair)
    .filter(([open, close]) => open < close && bare[open] === '(')
    .sort(([a], [b]) => a - b)
  /** Returns the first pair around a position, starting from a pair before it. */
  const around = (nth: number, index: number) => {
    let at = nth
    while (at >= 0 && pairs[at]![1] <= index) at = outer[at]!
    return at
  }
  // For each pair, the index of the one around it; -1 if there is none.
  const outer: number[] = []
  for (const [nth, [open]] of pairs.entries()) outer.push(around(nth - 1, open))
  return (index) => {
    let [from, to] = [0, pairs.length]
    while (from < to) {
      const middle = (from + to) >> 1
      if (pairs[middle]![0] < index) from = middle + 1
      else to = middle
    }
    return pairs[around(from - 1, index)]
  }
})
