const MOST_LINES = 40
const LONGEST = 10_000
const PARTS = /'(?:\\.|[^'\\\n])*'|"(?:\\.|[^"\\\n])*"|`(?:\\.|[^`\\])*`|[()\n]/g

/**
 * Returns the first parentheses at or after a position, and the rest of the line on which they close. Undefined if that
 * is more than 40 lines further down.
 */
export function parenthesesAt(text: string, start: number): { all: string; after: string } | undefined {
  const near = text.slice(start, start + LONGEST)
  let [lines, depth, open] = [1, 0, 0]
  for (const { 0: part, index } of near.matchAll(PARTS)) {
    if (part === '\n' && ++lines > MOST_LINES) return undefined
    if (part === '(' && depth++ === 0) open = index
    if (part === ')' && depth > 0 && --depth === 0)
      return { all: near.slice(open, index + 1), after: /.*/.exec(near.slice(index + 1))?.[0] ?? '' }
  }
  return undefined
}
