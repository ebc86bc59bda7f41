import { hideInPlace } from '../../base/secrets.ts'

// No private key has more lines.
const LONGEST_KEY = 400

/**
 * Some lines of a text as a prompt may show them: without secrets, also where they begin inside a private key. `from` counts
 * from 0, and `to` is the first line that isn't shown any more.
 */
export function shownLines(lines: readonly string[], from: number, to: number): string[] {
  const first = Math.max(from, 0)
  const start = Math.max(first - LONGEST_KEY, 0)
  if (to <= first || first >= lines.length) return []
  return hideInPlace(lines.slice(start, to).join('\n'))
    .split('\n')
    .slice(first - start)
}
