import type { Analysis } from '../../common/records/analysis.ts'

/**
 * The changed files in the order in which they read best. `story` has the files in the story's order, if there is one;
 * `positions` are those of the last map.
 */
export function reviewOrder(
  analysis: Analysis,
  _story: readonly string[],
  _positions: ReadonlyMap<string, { y: number }>,
): string[] {
  return analysis.files.map((file) => file.path)
}
