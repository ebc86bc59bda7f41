import { LONGEST_LINE } from './lines.ts'

const MOST_LINES = 30
const CHAINS = /^\s*\??\.\w/
const GOES_ON = /(?:\)\.|\()\s*$/
/** A query whose table is further down. */
const QUERY = /\bSELECT\b(?!.*\bFROM\b)|["'`]\s*select\b(?!.*\bfrom\b)/
const OVER = /\bFROM\b|;\s*$|^\s*$/i

/** Returns a line, joined with the following ones that continue its chain of calls or its query. */
export function continued(lines: readonly string[], at: number): string {
  const line = lines[at] ?? ''
  const isQuery = QUERY.test(line)
  let end = at + 1
  while (
    end < lines.length &&
    end - at < MOST_LINES &&
    (isQuery ? !OVER.test(lines[end - 1] ?? '') : goesOn(lines, end))
  )
    end++
  if (end === at + 1) return line
  const joined =
    line +
    lines
      .slice(at + 1, end)
      .map((next) => (isQuery ? ` ${next.trim()}` : next.trim()))
      .join('')
  return joined.length > LONGEST_LINE ? line : joined
}

const goesOn = (lines: readonly string[], end: number): boolean =>
  CHAINS.test(lines[end] ?? '') || GOES_ON.test(lines[end - 1] ?? '')
