import { groupBy } from '../../../common/group-by.ts'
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

// Many patterns begin with a dot or the start of a word.
const BEGINNING = /^\\[.b](?![*+?{])/

/** Joins patterns so that those with the same beginning are only tried where it matches. */
function joinedSources(sources: readonly string[]): string {
  const groups = groupBy(sources, (source) => (hasAlternatives(source) ? '' : (BEGINNING.exec(source)?.[0] ?? '')))
  const rest = (source: string, beginning: string) => `(?:${source.slice(beginning.length)})`
  return Array.from(
    groups,
    ([beginning, own]) => `${beginning}(?:${own.map((source) => rest(source, beginning)).join('|')})`,
  ).join('|')
}

/** Whether a pattern has alternatives outside of its groups, such as `a|b`. */
function hasAlternatives(source: string): boolean {
  let outside = source.replace(/\\./g, '').replace(/\[[^\]]*\]/g, '')
  for (let before = ''; before !== outside; ) {
    before = outside
    outside = outside.replace(/\([^()]*\)/g, '')
  }
  return outside.includes('|')
}

/**
 * Returns a function that checks whether any pattern matches a line. This is much faster than trying them one by one. The
 * flag "m" makes no difference within a line.
 */
export function anyOf(patterns: readonly RegExp[]): (line: string) => boolean {
  const flagsOf = ({ flags }: RegExp) => flags.replace('m', '')
  const alone = patterns.filter(({ source }) => NUMBERS_GROUPS.test(source))
  const joined = [...new Set(patterns.map(flagsOf))].map((flags) => {
    const own = patterns.filter((pattern) => flagsOf(pattern) === flags && !alone.includes(pattern))
    return new RegExp(joinedSources(own.map(({ source }) => source.replace(GROUP_NAME, '('))) || '(?!)', flags)
  })
  const all = [...joined, ...alone]
  return (line) => all.some((pattern) => pattern.test(line))
}
