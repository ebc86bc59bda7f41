/** Maximum lengths of the texts in the design, in visible characters: backticks don't count. */
export const LIMIT = { role: 40, change: 72, why: 80, summary: 85, prWhy: 85, bullet: 80, impact: 110 } as const

/** Returns the length from which a text is sent back or cut: 25% above its limit. */
export const roomFor = (limit: number): number => Math.round(limit * 1.25)

export const over = (text: string | undefined, limit: number): boolean => visibleLength(text ?? '') > roomFor(limit)

export const visibleLength = (text: string): number => text.length - ticksIn(text)

const ticksIn = (text: string) => text.split('`').length - 1

/** Cuts a text to at most `length` visible characters, after a clause if possible, else after a word. */
export function cut(text: string, length: number): string {
  if (visibleLength(text) <= length) return text
  const head = text.slice(0, length + ticksIn(text))
  const clause = /^.*[^\s,;:—–-](?=\s*(?:[,;:]|\s[—–-])\s)/s.exec(head)?.[0] ?? ''
  if (visibleLength(clause) >= length * 0.6 && ticksIn(clause) % 2 === 0) return clause
  const words = head.slice(0, -1).replace(/\s+\S*$/, '')
  const whole = ticksIn(words) % 2 === 0 ? words : words.slice(0, words.lastIndexOf('`'))
  return `${whole.trimEnd()}…`
}

/** Capitalizes a text, unless it begins with a name from the code. */
export const sentence = (text: string): string =>
  /^[a-z]+(?:[\s,;:.]|$)/.test(text) ? text[0]!.toUpperCase() + text.slice(1) : text
