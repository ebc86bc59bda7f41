import type { Analysis } from '../../../../common/records/analysis.ts'
import type { CommentWalkEntry } from '../../../../common/records/walkthrough.ts'
import { changeOpen } from '../../../core/change/changes.ts'
import { aidsState } from '../../../core/state/aids-state.ts'
import { type Tour, tourState, walkKey, walkSteps, walkthroughCache } from '../../../core/walk-model.ts'

/** What happened to walkthroughs, by walk key and for as long as the page lives. */
export const walkState = {
  /** The step shown last, to which whoever comes back returns. */
  stepPerWalk: new Map<string, number>(),
  /** Those whose end was reported as reached, and shown. */
  finishReported: new Set<string>(),
  finishShown: new Set<string>(),
  /** Goes to the first step as soon as there is one. */
  startWhenWritten: false,
  /** The rest of a step's text is unfolded. */
  tourMore: false,
  /** Since when each that is being written has been waited for. */
  writingSince: new Map<string, number>(),
  /** The version of the change that the open walkthrough was read for. */
  readBeside: null as Analysis | null,
  /** The walkthroughs of answers to comments, by change id; newest first. */
  commentWalkLists: new Map<string, readonly CommentWalkEntry[]>(),
}

/** The tour is still on this walkthrough. */
export const isShown = (key: string): boolean => tourState.tour !== null && walkKey() === key

/** What usage events tell of a walkthrough. */
export const kindOf = (tour: Pick<Tour, 'sub'>) => ({ kind: tour.sub ? 'comment' : 'change' }) as const

/** The engine has been asked to write the open walkthrough, or is at it. */
export function walkWriting(): boolean {
  const state = walkthroughCache.get(walkKey())?.state
  return changeOpen() && (state === 'loading' || state === 'working')
}

/** Nobody can write the open walkthrough. That it was so when the engine was asked counts only until AI is there again. */
export function isAiOff(): boolean {
  const { aiDisabled, storyOff } = aidsState
  return aiDisabled || (storyOff && walkthroughCache.get(walkKey())?.state === 'off')
}

/** Whether somebody has waited for the open walkthrough for less time than this. */
export const waitsLessThan = (ms: number): boolean =>
  Date.now() - (walkState.writingSince.get(walkKey()) ?? Date.now()) < ms

/** The open walkthrough is being written, and has nothing to show yet. */
export function writingFirstSteps(): boolean {
  return walkWriting() && walkSteps().length === 0
}
