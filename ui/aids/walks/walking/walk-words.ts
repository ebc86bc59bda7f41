import type { Analysis } from '../../../../common/records/analysis.ts'
import type { WalkPart } from '../../../../common/records/walkthrough.ts'
import { filesByPath } from '../../../core/change/change-index.ts'
import { isWalkable } from '../../../core/change/changes.ts'

const MINUTES_PER_STEP = 0.7
const AREAS_PER_STEP = 2

/** Returns the reading time of this many steps. */
export const stepMinutes = (steps: number) => Math.max(1, Math.round(steps * MINUTES_PER_STEP))

/** Estimates the same for changed areas whose steps aren't written yet. */
export const areaMinutes = (areas: number) => stepMinutes(areas / AREAS_PER_STEP)

/** Counts the changed areas of these files that a walkthrough will cover. */
export function changedAreas(analysis: Analysis, paths: readonly string[]): number {
  const files = paths.flatMap((path) => filesByPath(analysis).get(path) ?? [])
  return files.filter(isWalkable).reduce((sum, { hunks }) => sum + hunks.length, 0)
}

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
  const isTeen = Math.floor((place % 100) / 10) === 1
  const ending = (!isTeen && ['', 'st', 'nd', 'rd'][place % 10]) || 'th'
  return ` · ${place}${ending} answer`
}
