import { oncePer } from '../../common/once.ts'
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
import { perAnalysis } from './state/per-analysis.ts'
import { perChange } from './state/per-change.ts'
import { pageState } from './state/state.ts'
import { viewedState } from './viewed.ts'

/** An agent's answer that has its own walkthrough. */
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
  /** 0 is the intro, 1 the first step. The end page follows the last step. */
  step: number
  /** Set for the walkthrough of an answer. */
  sub?: CommentWalkRef
  /** Index into the parts of the walk plan. */
  part?: number
}

export const tourState = perChange(() => ({
  tour: null as Tour | null,
  /** Whether a text for skipped areas is being written. */
  explainAreasBusy: false,
}))

/** "loading" lasts until the engine has accepted the request. */
export interface WalkReply {
  state: (WalkthroughReply | CommentWalkReply | AiOffState)['state'] | 'loading'
  walkthrough?: Walkthrough | CommentWalk
  error?: string
}

/** The plan is kept if a new one can't be written. */
export interface KeptPlan {
  state: (WalkPlanReply | AiOffState)['state']
  plan?: WalkPlan
  error?: string
  /** The change needs parts, but splitting it has failed. */
  isSplit?: boolean
}

/** By `walkKey`. Values must be replaced, not changed, because their steps are memoized. */
export const walkthroughCache = new Map<string, WalkReply>()

/** By change id. */
export const walkPlanCache = new Map<string, KeptPlan>()

/**
 * Stores the engine's reply. A stale walkthrough arrives with its original positions, so known steps keep their tracked
 * ones.
 */
export function keepWalk(key: string, reply: WalkReply): void {
  const { walkthrough: walk } = reply
  const last = walkthroughCache.get(key)?.walkthrough
  if (!walk?.stale || last?.at !== walk.at) {
    walkthroughCache.set(key, reply)
    return
  }
  // An edit adds or removes at most one step, or changes a text.
  const more = walk.steps.length - last.steps.length
  const steps = walk.steps.map((step, at) => {
    const known = [last.steps[at], last.steps[at - more]].find(
      (each) => each?.file === step.file && (more === 0 || each.text === step.text),
    )
    return known ? { ...step, hunks: known.hunks, lines: known.lines } : step
  })
  walkthroughCache.set(key, { ...reply, walkthrough: { ...walk, steps } })
}

/** Moves a step after an edit. */
export function followStep(step: WalkStep, { hunks, range }: Moves): WalkStep {
  const { file, lines } = step
  return { ...step, hunks: hunks(file, step.hunks), ...(lines && { lines: range(file, ...lines) }) }
}

/** Moves the steps of the open change's walkthroughs after an edit. */
export function followWalks(moves: Moves): void {
  const { openId } = pageState
  for (const [key, reply] of walkthroughCache) {
    const { walkthrough: walk } = reply
    if (!walk || isCommentWalk(walk) || (key !== openId && !key.startsWith(`${openId}|part|`))) continue
    const steps = walk.steps.map((step) => followStep(step, moves))
    walkthroughCache.set(key, { ...reply, walkthrough: { ...walk, steps } })
  }
}

/** The cache key of a walkthrough; by default the open one, or else that of the whole open change. */
export function walkKey(tour = tourState.tour): string {
  if (!tour) return pageState.openId ?? ''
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

/** The walkthrough of an answer has its own diffs, which later edits don't affect. */
function hunksOfWalk(walk: Walkthrough | undefined, analysis: Analysis): HunksOf {
  if (!isCommentWalk(walk)) return hunksOfChange(analysis)
  return (file) => walk.diffs.find(({ path }) => path === file)?.hunks ?? []
}

/** A hunk in the diff of the current walkthrough. */
export function hunkAt(file: string, at: number): DiffHunk | undefined {
  return changeOpen() ? hunksOfWalk(currentWalkthrough(), pageState.analysis!)(file)[at] : undefined
}

const stepsOf = perAnalysis((analysis) =>
  oncePer((walk: Walkthrough): readonly WalkStep[] => {
    const hunksOf = hunksOfWalk(walk, analysis)
    return walk.steps.flatMap((step) => {
      const hunks = step.hunks.filter((at) => hunksOf(step.file)[at])
      return hunks.length > 0 ? { ...step, hunks } : []
    })
  }),
)

/** The steps of the current walkthrough whose code still exists. Step numbers refer to this list. */
export function walkSteps(): readonly WalkStep[] {
  const walk = changeOpen() && currentWalkthrough()
  return walk ? stepsOf(pageState.analysis!)(walk) : []
}

/** Undefined on the intro and on the end page. */
export function currentStep(): WalkStep | undefined {
  const { tour } = tourState
  return tour ? walkSteps()[tour.step - 1] : undefined
}

/** The first added line in some hunks, or else their first line. */
export function firstLine(hunks: readonly number[], hunkAt: (at: number) => DiffHunk | undefined): number | undefined {
  const hunk = hunkAt(Math.min(...hunks))
  if (!hunk) return undefined
  const line = hunk.lines.find(({ t }) => t === '+') ?? hunk.lines.find(({ newNo }) => newNo !== undefined)
  return line?.newNo ?? hunk.newStart
}

export function stepLine({ file, hunks }: WalkStep): number | undefined {
  return firstLine(hunks, (at) => hunkAt(file, at))
}

/** Whether the change is too large for a single walkthrough. */
export function hasWalkPlan(changeId = pageState.openId ?? ''): boolean {
  const { state, plan, isSplit } = walkPlanCache.get(changeId) ?? {}
  return plan !== undefined || isSplit === true || state === 'none' || state === 'working' || state === 'ready'
}

export function currentPart(): WalkPart | undefined {
  const { tour } = tourState
  return tour?.part === undefined ? undefined : walkPlanCache.get(tour.at)?.plan?.parts[tour.part]
}

/** Whether the walkthrough shows the list of parts instead of a step. */
export function onSplitOverview(): boolean {
  const { tour } = tourState
  return tour !== null && !tour.sub && tour.part === undefined && hasWalkPlan(tour.at)
}

/** Whether all files of a part are marked as viewed. */
export function partDone({ files }: WalkPart): boolean {
  return files.every((file) => viewedState(file) === 'viewed')
}
