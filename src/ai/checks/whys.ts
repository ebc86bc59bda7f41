import { oncePer } from '../../../common/once.ts'
import { mostIn, norm, shared, stems } from './stems.ts'

export const backedByQuote = (why: string, quote: string): boolean => mostIn(stems(why), stems(quote))

const TELLS_WHERE = [
  /^(?:the )?(?:commit|pr|pull request|chat|conversation)\b[^:]{0,20}:/i,
  /\b(?:according to|per the|as (?:stated|noted|said) in)\b/i,
  /\b(?:commit|pr|pull request|description|subject|message|chat|conversation|person|agent|user)\s+(?:says|said|states|stated|mentions|notes|asks|asked|wants|explains)\b/i,
]

/** Whether a reason names its source, as in "according to the PR". */
export const narratesSource = (why: string): boolean => TELLS_WHERE.some((pattern) => pattern.test(why))

export const sameWhy = (one: string, other: string): boolean => sayTheSame(wordsOf(one), wordsOf(other))

interface Words {
  plain: string
  stems: Set<string>
}

const wordsOf = (why: string): Words => ({ plain: norm(why).replace(/[^\w\s]/g, ''), stems: stems(why) })

function sayTheSame(one: Words, other: Words): boolean {
  if (one.plain === other.plain) return true
  const [x, y] = [one.stems, other.stems]
  const smaller = Math.min(x.size, y.size)
  if (smaller < 3) return false
  const both = shared(x, y)
  return both / smaller >= 0.75 || both / (x.size + y.size - both) >= 0.6
}

// Memoized, since the story is shown again after each new line.
const wordsOfLine = oncePer(({ why }: { why: string }) => wordsOf(why))

/** Returns the files whose reasons repeat an earlier one or that of the change. `files` must be in flow order. */
export function repeatedWhys(
  files: Iterable<readonly [path: string, line: { why: string } | undefined]>,
  reason = '',
): Set<string> {
  const known = reason ? [wordsOf(reason)] : []
  const repeated = new Set<string>()
  for (const [path, line] of files) {
    if (!line?.why) continue
    const words = wordsOfLine(line)
    if (known.some((other) => sayTheSame(words, other))) repeated.add(path)
    else known.push(words)
  }
  return repeated
}
