/** How long texts may be in the design, in visible characters: backticks don't count. */
export const LIMIT = { role: 40, change: 72, why: 80, summary: 85, prWhy: 85, bullet: 80, impact: 110 } as const

/** How long a text may get before it is sent back, or cut: a quarter more than its limit. */
export const roomFor = (limit: number): number => Math.round(limit * 1.25)

export const over = (text: string | undefined, limit: number): boolean => visibleLength(text ?? '') > roomFor(limit)

export const visibleLength = (text: string): number => text.length - ticksIn(text)

const ticksIn = (text: string) => text.split('`').length - 1

/** The text in at most `length` visible characters: up to the end of a clause, or else of a word. */
export function cut(text: string, length: number): string {
  if (visibleLength(text) <= length) return text
  const head = text.slice(0, length + ticksIn(text))
  const clause = /^.*[^\s,;:—–-](?=\s*(?:[,;:]|\s[—–-])\s)/s.exec(head)?.[0] ?? ''
  if (visibleLength(clause) >= length * 0.6 && ticksIn(clause) % 2 === 0) return clause
  const words = head.slice(0, -1).replace(/\s+\S*$/, '')
  const whole = ticksIn(words) % 2 === 0 ? words : words.slice(0, words.lastIndexOf('`'))
  return `${whole.trimEnd()}…`
}

/** With a capital, when the text begins with a plain word and not with the name of something. */
export const sentence = (text: string): string =>
  /^[a-z]+(?:[\s,;:.]|$)/.test(text) ? text[0]!.toUpperCase() + text.slice(1) : text
