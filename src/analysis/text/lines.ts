import type { Declared } from '../../packs/contract.ts'

/** Longer lines are data or bundled code. Trying all rules on one would take minutes. */
export const LONGEST_LINE = 2000

/** Returns a line as it is quoted in findings. */
export const quoteLine = (line: string, most = 160): string => line.trim().slice(0, most)

/** Returns the last function that starts at or above a line. `fns` must be sorted by line. */
export function enclosingFn(fns: readonly Declared[], line: number): string | undefined {
  let [before, after] = [0, fns.length]
  while (before < after) {
    const middle = (before + after) >> 1
    if (fns[middle]!.line <= line) before = middle + 1
    else after = middle
  }
  return fns[before - 1]?.name
}
