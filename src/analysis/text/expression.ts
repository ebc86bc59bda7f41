import { Refusal } from '../../base/refusal.ts'

/** Compiles an expression of somebody's profile; a broken one is theirs to mend. */
export function expression(source: string, flags?: string): RegExp {
  try {
    return new RegExp(source, flags)
  } catch (error) {
    throw new Refusal((error as Error).message)
  }
}

/** In a longer pattern these would stand for another group. */
const NUMBERS_GROUPS = /\\[1-9k]/
const GROUP_NAME = /\(\?<(?![=!])\w+>/g

/** Tells whether any of the patterns is found in a text. That takes much less time than to try them one after the other. */
export function anyOf(patterns: readonly RegExp[]): (text: string) => boolean {
  const alone = patterns.filter(({ source }) => NUMBERS_GROUPS.test(source))
  const joined = [...new Set(patterns.map(({ flags }) => flags))].map((flags) => {
    const sources = patterns.filter((pattern) => pattern.flags === flags && !alone.includes(pattern))
    return new RegExp(sources.map(({ source }) => `(?:${source.replace(GROUP_NAME, '(')})`).join('|') || '(?!)', flags)
  })
  const all = [...joined, ...alone]
  return (text) => all.some((pattern) => pattern.test(text))
}
