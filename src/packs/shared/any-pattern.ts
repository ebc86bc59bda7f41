/** Combines patterns, which must have the same flags. */
export const anyPattern = (...patterns: readonly [RegExp, ...RegExp[]]): RegExp =>
  new RegExp(patterns.map(({ source }) => source).join('|'), patterns[0].flags)
