import type { WalkPart } from '../../../../common/records/walkthrough.ts'

/** How long the areas of a walkthrough take to read, and how many of them a file has that isn't cut into steps yet. */
const SECONDS = 25
const STEPS_PER_FILE = 1.3

const minutes = (steps: number) => Math.max(1, Math.round((steps * SECONDS) / 60))

/** How long it takes to read so many steps. */
export const stepMinutes = minutes
/** The same for a part of which only the files are known. */
export const partMinutes = (files: number) => minutes(files * STEPS_PER_FILE)

/** A text's first sentence, if that ends on its first line, and what follows it. Else all of it comes first. */
export function splitFirstSentence(text: string): { first: string; rest: string } {
  const whole = text.trim()
  const [, first, rest = ''] = /^(.+?[.!?])(?:\s+([\s\S]+))?$/.exec(whole) ?? []
  return first ? { first, rest } : { first: whole, rest: '' }
}

/** The folder that all files of a part lie in, when that says something. */
export function partFolder({ files }: Pick<WalkPart, 'files'>): string {
  const [first = [], ...others] = files.map((path) => path.split('/').slice(0, -1))
  const end = first.findIndex((name, at) => others.some((folders) => folders[at] !== name))
  const shared = end < 0 ? first : first.slice(0, end)
  return shared.length < 2 ? '' : shared.slice(-3).join('/')
}

/** " · 2nd answer" and so on; nothing for the first. */
export function answerOrdinal(place: number): string {
  if (place < 2) return ''
  const ending = { 2: 'nd', 3: 'rd' }[place] ?? 'th'
  return ` · ${place}${ending} answer`
}
