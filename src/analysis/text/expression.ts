import { Refusal } from '../../base/refusal.ts'

/** Compiles a pattern from a profile. An error is reported to the user, who can fix the profile. */
export function expression(source: string, flags?: string): RegExp {
  try {
    return new RegExp(source, flags)
  } catch (error) {
    throw new Refusal((error as Error).message)
  }
}

/** In a combined pattern, these would refer to another group. */
const NUMBERS_GROUPS = /\\[1-9k]/
const GROUP_NAME = /\(\?<(?![=!])\w+>/g

/**
 * Returns a function that checks whether any pattern matches a line. This is much faster than trying them one by one. The
 * flag "m" makes no difference within a line.
 */
export function anyOf(patterns: readonly RegExp[]): (line: string) => boolean {
  const flagsOf = ({ flags }: RegExp) => flags.replace('m', '')
  const alone = patterns.filter(({ source }) => NUMBERS_GROUPS.test(source))
  const joined = [...new Set(patterns.map(flagsOf))].map((flags) => {
    const sources = patterns.filter((pattern) => flagsOf(pattern) === flags && !alone.includes(pattern))
    return new RegExp(sources.map(({ source }) => `(?:${source.replace(GROUP_NAME, '(')})`).join('|') || '(?!)', flags)
  })
  const all = [...joined, ...alone]
  return (line) => all.some((pattern) => pattern.test(line))
}
