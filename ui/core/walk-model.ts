import type { AiOffState } from '../../common/records/ai.ts'
import type { Analysis } from '../../common/records/analysis.ts'
import type { DiffHunk } from '../../common/records/diff.ts'
import type {
  CommentWalk,
  CommentWalkReply,
  WalkPart,
  WalkPlan,
  WalkPlanReply,
  WalkStep,
  Walkthrough,
  WalkthroughReply,
} from '../../common/records/walkthrough.ts'
import { filesByPath } from './change/change-index.ts'
import { changeOpen } from './change/changes.ts'
import type { Moves } from './change/lines-now.ts'
import { perAnalysis, perRecord } from './state/per-analysis.ts'
import { perChange } from './state/per-change.ts'
import { pageState } from './state/state.ts'
import { viewedState } from './viewed.ts'

/** An agent's answer to a comment, of which there is a walkthrough. */
export interface CommentWalkRef {
  /** The comment's id. */
  id: string
  /** The time of the answer. */
  at: string
}

/** The open walkthrough. */
export interface Tour {
  /** The change's id. */
  at: string
  /** 0 is the intro, 1 the first step; the end comes after the last. */
  step: number
  /** Of an agent's answer to a comment. */
  sub?: CommentWalkRef
  /** A part of the change's walk plan. */
  part?: number
}

export const tourState = perChange(() => ({
  tour: null as Tour | null,
  /** A text is being written for areas that the walkthrough passed over. */
  explainAreasBusy: false,
}))

/** What is known of a walkthrough; "loading" until the engine has answered a wish to have it written. */
export interface WalkReply {
  state: (WalkthroughReply | CommentWalkReply | AiOffState)['state'] | 'loading'
  walkthrough?: Walkthrough | CommentWalk
  error?: string
}

/** What is known of a change's walk plan. A failed write keeps the plan that was there. */
export interface KeptPlan {
  state: (WalkPlanReply | AiOffState)['state']
  plan?: WalkPlan
  error?: string
  /** The change is too big for one walkthrough, though it couldn't be split. */
  isSplit?: boolean
}

/** By walk key. Replace what changes: steps are worked out once for each walkthrough. */
export const walkthroughCache = new Map<string, WalkReply>()

/** By change id. */
export const walkPlanCache = new Map<string, KeptPlan>()

/**
 * Takes what the engine says of a walkthrough. One that was written for an earlier version comes with the places of that
 * time; the steps on the page have moved with the edits since.
 */
export function keepWalk(key: string, reply: WalkReply): void {
  const { walkthrough: walk } = reply
  const last = walkthroughCache.get(key)?.walkthrough
  if (!walk?.stale || last?.at !== walk.at) {
    walkthroughCache.set(key, reply)
    return
  }
  // At most one was added or taken out meanwhile, or has another text.
  const more = walk.steps.length - last.steps.length
  const steps = walk.steps.map((step, at) => {
    const known = [last.steps[at], last.steps[at - more]].find(
      (each) => each?.file === step.file && (more === 0 || each.text === step.text),
    )
    return known ? { ...step, hunks: known.hunks, lines: known.lines } : step
  })
  walkthroughCache.set(key, { ...reply, walkthrough: { ...walk, steps } })
}

/** A step where edits have taken it. */
export function followStep(step: WalkStep, { hunks, range }: Moves): WalkStep {
  const { file, lines } = step
  return { ...step, hunks: hunks(file, step.hunks), ...(lines && { lines: range(file, ...lines) }) }
}

/** Keeps the steps of the open change's walkthroughs on their code. */
export function followWalks(moves: Moves): void {
  const { cur } = pageState
  for (const [key, reply] of walkthroughCache) {
    const { walkthrough: walk } = reply
    if (!walk || isCommentWalk(walk) || (key !== cur && !key.startsWith(`${cur}|part|`))) continue
    const steps = walk.steps.map((step) => followStep(step, moves))
    walkthroughCache.set(key, { ...reply, walkthrough: { ...walk, steps } })
  }
}

/** Names a walkthrough wherever it is kept. Without an open one it is the open change's. */
export function walkKey(tour = tourState.tour): string {
  if (!tour) return pageState.cur ?? ''
  const { at, sub, part } = tour
  if (sub) return `${at}|cw|${sub.id}|${sub.at}`
  return part === undefined ? at : `${at}|part|${part}`
}

export function currentWalkthrough(): Walkthrough | CommentWalk | undefined {
  return walkthroughCache.get(walkKey())?.walkthrough
}

type HunksOf = (file: string) => readonly DiffHunk[]

const hunksOfChange = perAnalysis((analysis): HunksOf => {
  const files = filesByPath(analysis)
  return (file) => files.get(file)?.hunks ?? []
})

const isCommentWalk = (walk: Walkthrough | undefined): walk is CommentWalk => walk !== undefined && 'diffs' in walk

/** An answer to a comment is walked through as it was then, whatever became of the change. */
function hunksOfWalk(walk: Walkthrough | undefined, analysis: Analysis): HunksOf {
  if (!isCommentWalk(walk)) return hunksOfChange(analysis)
  return (file) => walk.diffs.find(({ path }) => path === file)?.hunks ?? []
}

/** A hunk of the diff that the current walkthrough leads through. */
export function hunkAt(file: string, at: number): DiffHunk | undefined {
  return changeOpen() ? hunksOfWalk(currentWalkthrough(), pageState.A!)(file)[at] : undefined
}

const stepsOf = perAnalysis((analysis) =>
  perRecord((walk: Walkthrough): readonly WalkStep[] => {
    const hunksOf = hunksOfWalk(walk, analysis)
    return walk.steps.flatMap((step) => {
      const hunks = step.hunks.filter((at) => hunksOf(step.file)[at])
      return hunks.length > 0 ? { ...step, hunks } : []
    })
  }),
)

/** The current walkthrough's steps, as far as the diff still has them: all numbers of steps count these. */
export function walkSteps(): readonly WalkStep[] {
  const walk = changeOpen() && currentWalkthrough()
  return walk ? stepsOf(pageState.A!)(walk) : []
}

/** None on the intro and at the end. */
export function currentStep(): WalkStep | undefined {
  const { tour } = tourState
  return tour ? walkSteps()[tour.step - 1] : undefined
}

/** Where the reader should look first in some hunks of a file; nothing when the diff has none of them. */
export function firstLine(hunks: readonly number[], hunkAt: (at: number) => DiffHunk | undefined): number | undefined {
  const hunk = hunkAt(Math.min(...hunks))
  if (!hunk) return undefined
  const line = hunk.lines.find(({ t }) => t === '+') ?? hunk.lines.find(({ newNo }) => newNo !== undefined)
  return line?.newNo ?? hunk.newStart
}

export function stepLine({ file, hunks }: WalkStep): number | undefined {
  return firstLine(hunks, (at) => hunkAt(file, at))
}

/** The change is too big for one walkthrough: it is walked through in parts. */
export function hasWalkPlan(change = pageState.cur ?? ''): boolean {
  const { state, plan, isSplit } = walkPlanCache.get(change) ?? {}
  return plan !== undefined || isSplit === true || state === 'none' || state === 'working' || state === 'ready'
}

/** The part that is being walked through. */
export function currentPart(): WalkPart | undefined {
  const { tour } = tourState
  return tour?.part === undefined ? undefined : walkPlanCache.get(tour.at)?.plan?.parts[tour.part]
}

/** The walkthrough shows the parts to choose from, in place of steps. */
export function onSplitOverview(): boolean {
  const { tour } = tourState
  return tour !== null && !tour.sub && tour.part === undefined && hasWalkPlan(tour.at)
}

/** The reviewer has seen every file of a part. */
export function partDone({ files }: WalkPart): boolean {
  return files.every((file) => viewedState(file) === 'viewed')
}
