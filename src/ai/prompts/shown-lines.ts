import { hideInPlace } from '../../base/secrets.ts'

// In lines. No private key is longer.
const LONGEST_KEY = 400

/** Returns the lines from index `from` up to `to`, with secrets hidden even if they begin inside a private key. */
export function shownLines(lines: readonly string[], from: number, to: number): string[] {
  const first = Math.max(from, 0)
  const start = Math.max(first - LONGEST_KEY, 0)
  if (to <= first || first >= lines.length) return []
  return hideInPlace(lines.slice(start, to).join('\n'))
    .split('\n')
    .slice(first - start)
}
