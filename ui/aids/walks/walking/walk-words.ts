import type { WalkPart } from '../../../../common/records/walkthrough.ts'

/** Reading time of a step. `STEPS_PER_FILE` is an estimate for files without steps. */
const SECONDS = 25
const STEPS_PER_FILE = 1.3

const minutes = (steps: number) => Math.max(1, Math.round((steps * SECONDS) / 60))

/** Returns the reading time of this many steps. */
export const stepMinutes = minutes
/** Estimates the same for a part whose steps aren't written yet. */
export const partMinutes = (files: number) => minutes(files * STEPS_PER_FILE)

/** Splits off the first sentence if it ends on the first line. Otherwise, `first` is the whole text. */
export function splitFirstSentence(text: string): { first: string; rest: string } {
  const whole = text.trim()
  const [, first, rest = ''] = /^(.+?[.!?])(?:\s+([\s\S]+))?$/.exec(whole) ?? []
  return first ? { first, rest } : { first: whole, rest: '' }
}

/** Returns the folder that contains all files, shortened to three names. Empty for top-level folders. */
export function partFolder({ files }: Pick<WalkPart, 'files'>): string {
  const [first = [], ...others] = files.map((path) => path.split('/').slice(0, -1))
  const end = first.findIndex((name, at) => others.some((folders) => folders[at] !== name))
  const shared = end < 0 ? first : first.slice(0, end)
  return shared.length < 2 ? '' : shared.slice(-3).join('/')
}

/** Returns " · 2nd answer" and so on, or an empty string for the first one. */
export function answerOrdinal(place: number): string {
  if (place < 2) return ''
  const ending = { 2: 'nd', 3: 'rd' }[place] ?? 'th'
  return ` · ${place}${ending} answer`
}
