import { Refusal } from '../../base/refusal.ts'

/** Compiles an expression of somebody's profile; a broken one is theirs to mend. */
export function expression(source: string, flags?: string): RegExp {
  try {
    return new RegExp(source, flags)
  } catch (error) {
    throw new Refusal((error as Error).message)
  }
}

/** Another pattern before it would change what these stand for. */
const COUNTS_GROUPS = /\\[1-9k]|\(\?<[^=!]/

/** Tells whether any of the patterns is found in a text. That takes much less time than to try them one after the other. */
export function anyOf(patterns: readonly RegExp[]): (text: string) => boolean {
  const joinable = patterns.filter(({ source, flags }) => !flags && !COUNTS_GROUPS.test(source))
  const others = patterns.filter((pattern) => !joinable.includes(pattern))
  const joined = new RegExp(joinable.map(({ source }) => `(?:${source})`).join('|') || '(?!)')
  return (text) => joined.test(text) || others.some((pattern) => pattern.test(text))
}
