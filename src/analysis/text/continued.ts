import { LONGEST_LINE } from './lines.ts'

const MOST_LINES = 30
const CHAINS = /^\s*\??\.\w/
/** A query whose table is further down. */
const QUERY = /\bSELECT\b(?!.*\bFROM\b)|["'`]\s*select\b(?!.*\bfrom\b)/
const OVER = /\bFROM\b|;\s*$|^\s*$/i

/** Returns the lines of a text, each joined with the following ones that continue its chain of calls or its query. */
export function continuedLines(text: string): string[] {
  const lines = text.split('\n')
  const mayQuery = /\bselect\b/i.test(text)
  const isChained = lines.map((line) => CHAINS.test(line))
  const goesOn = (at: number) => isChained[at + 1] || lines[at]!.endsWith('(') || lines[at]!.endsWith(').')
  return lines.map((line, at) => {
    // The first line of a chain already includes the others.
    if (line === '' || isChained[at]) return line
    const isQuery = mayQuery && QUERY.test(line)
    const most = Math.min(lines.length, at + MOST_LINES)
    let end = at + 1
    while (end < most && (isQuery ? !OVER.test(lines[end - 1]!) : goesOn(end - 1))) end++
    if (end === at + 1) return line
    const rest = lines.slice(at + 1, end).map((next) => next.trim())
    const joined = isQuery ? [line, ...rest].join(' ') : line + rest.join('')
    return joined.length > LONGEST_LINE ? line : joined
  })
}
