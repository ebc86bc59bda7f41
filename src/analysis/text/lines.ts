import type { Declared } from '../../packs/contract.ts'

/** Longer lines are data or the work of a bundler; trying every rule on one would take minutes. */
export const LONGEST_LINE = 2000

/** A line as findings quote it. */
export const quoteLine = (line: string, most = 160): string => line.trim().slice(0, most)

/** The function around a line: of those that start at it or before, the last. They stand in the order of their lines. */
export function enclosingFn(fns: readonly Declared[], line: number): string | undefined {
  let [before, after] = [0, fns.length]
  while (before < after) {
    const middle = (before + after) >> 1
    if (fns[middle]!.line <= line) before = middle + 1
    else after = middle
  }
  return fns[before - 1]?.name
}
