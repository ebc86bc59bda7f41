import { mostIn, norm, shared, stems } from './stems.ts'

/** Whether a quote says what the why says. */
export const backedByQuote = (why: string, quote: string): boolean => mostIn(stems(why), stems(quote))

const TELLS_WHERE = [
  /^(?:the )?(?:commit|pr|pull request|chat|conversation)\b[^:]{0,20}:/i,
  /\b(?:according to|per the|as (?:stated|noted|said) in)\b/i,
  /\b(?:commit|pr|pull request|description|subject|message|chat|conversation|person|agent|user)\s+(?:says|said|states|stated|mentions|notes|asks|asked|wants|explains)\b/i,
]

/** Whether a why tells where its reason is written, in place of the reason. */
export const narratesSource = (why: string): boolean => TELLS_WHERE.some((pattern) => pattern.test(why))

/** Whether two whys say the same, be it in other words. */
export function sameWhy(one: string, other: string): boolean {
  const [a, b] = [one, other].map((why) => norm(why).replace(/[^\w\s]/g, '')) as [string, string]
  if (a === b) return true
  const [x, y] = [stems(one), stems(other)]
  const both = shared(x, y)
  const smaller = Math.min(x.size, y.size)
  return smaller >= 3 && (both / smaller >= 0.75 || both / (x.size + y.size - both) >= 0.6)
}

/** The files, given in flow order, whose whys only repeat an earlier file's or the reason of the whole change. */
export function repeatedWhys(
  files: readonly { path: string; why?: string }[],
  reasons: readonly (string | undefined)[],
): Set<string> {
  const known = reasons.filter((reason) => reason !== undefined && reason !== '') as string[]
  const repeated = new Set<string>()
  for (const { path, why } of files) {
    if (!why) continue
    if (known.some((other) => sameWhy(why, other))) repeated.add(path)
    else known.push(why)
  }
  return repeated
}
