const STOP = new Set(
  (
    'a an and are as at be by can for from has have in into is it its now of on or so that the this to was when with will ' +
    'without'
  ).split(' '),
)
const LONGEST = 6

/** What the words of a text have in common with their other forms, to compare texts by. */
export function stems(text: string): Set<string> {
  const words = text
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .split(/[^a-z\d]+/)
    .filter((word) => word.length > 1 && !STOP.has(word))
  return new Set(words.map((word) => (word.length > 4 ? word.replace(/(?:ing|ed|es|s)$/, '') : word).slice(0, LONGEST)))
}

/** How many stems of one text another has, too. */
export const shared = (some: ReadonlySet<string>, others: ReadonlySet<string>): number =>
  [...some].filter((stem) => others.has(stem)).length

/** Whether most of what one text says is in another. */
export const mostIn = (some: ReadonlySet<string>, others: ReadonlySet<string>): boolean =>
  some.size > 0 && shared(some, others) >= some.size * 0.6

/** A text without what changes when it is copied: case, quotes and spacing. */
export const norm = (text: string): string =>
  text
    .toLowerCase()
    .replace(/["'`‘’“”]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
