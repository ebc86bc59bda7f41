const STOP = new Set(
  (
    'a an and are as at be by can for from has have in into is it its now of on or so that the this to was when with will ' +
    'without'
  ).split(' '),
)
const LONGEST = 6

/** Returns the stems of the words in a text, for comparing texts. */
export function stems(text: string): Set<string> {
  const words = text
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .split(/[^a-z\d]+/)
    .filter((word) => word.length > 1 && !STOP.has(word))
  return new Set(words.map((word) => (word.length > 4 ? word.replace(/(?:ing|ed|es|s)$/, '') : word).slice(0, LONGEST)))
}

/** Returns how many stems of one text are also in another. */
export const shared = (some: ReadonlySet<string>, others: ReadonlySet<string>): number =>
  [...some].filter((stem) => others.has(stem)).length

/** Whether most stems of one text are also in another. */
export const mostIn = (some: ReadonlySet<string>, others: ReadonlySet<string>): boolean =>
  some.size > 0 && shared(some, others) >= some.size * 0.6

/** Normalizes what often differs between copies of a text: case, quotes and whitespace. */
export const norm = (text: string): string =>
  text
    .toLowerCase()
    .replace(/["'`‘’“”]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
