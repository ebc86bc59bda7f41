import type { Analysis } from '../../../../common/records/analysis.ts'
import type { CommentWalkEntry } from '../../../../common/records/walkthrough.ts'
import { changeOpen } from '../../../core/change/changes.ts'
import { aidsState } from '../../../core/state/aids-state.ts'
import { type Tour, tourState, walkKey, walkSteps, walkthroughCache } from '../../../core/walk-model.ts'

/** Kept until the page is reloaded. Maps and sets use the walk key, unless noted otherwise. */
export const walkState = {
  /** The last shown step. Opening the walkthrough again returns to it. */
  stepPerWalk: new Map<string, number>(),
  /** Walkthroughs whose end was reported as a usage event. `finishShown`: those whose end was shown. */
  finishReported: new Set<string>(),
  finishShown: new Set<string>(),
  /** Whether to open the first step as soon as it is written. */
  startWhenWritten: false,
  /** Whether the whole text of the step is shown. */
  tourMore: false,
  /** The walkthrough whose introduction lists all files. */
  allFiles: '',
  /** When the page started to wait for a text, in milliseconds. */
  writingSince: new Map<string, number>(),
  /** The analysis that the open walkthrough was loaded for. */
  readBeside: null as Analysis | null,
  /** Walkthroughs of answers to comments, by change id. The newest comes first. */
  commentWalkLists: new Map<string, readonly CommentWalkEntry[]>(),
}

/** Whether the walkthrough with this key is open. */
export const isShown = (key: string): boolean => tourState.tour !== null && walkKey() === key

/** Returns the properties of a walkthrough for usage events. */
export const kindOf = (tour: Pick<Tour, 'sub'>) => ({ kind: tour.sub ? 'comment' : 'change' }) as const

/** Whether the open walkthrough is being written, or this was requested. */
export function walkWriting(): boolean {
  const state = walkthroughCache.get(walkKey())?.state
  return changeOpen() && (state === 'loading' || state === 'working')
}

/** Whether the open walkthrough can't be written. An earlier reply of the engine only counts until AI is turned on. */
export function isAiOff(): boolean {
  const { aiDisabled, storyOff } = aidsState
  return aiDisabled || (storyOff && walkthroughCache.get(walkKey())?.state === 'off')
}

/** Whether the user has waited for the open walkthrough for less than `ms`. */
export const waitsLessThan = (ms: number): boolean =>
  Date.now() - (walkState.writingSince.get(walkKey()) ?? Date.now()) < ms

/** Whether the open walkthrough is being written, and has no steps yet. */
export function writingFirstSteps(): boolean {
  return walkWriting() && walkSteps().length === 0
}
