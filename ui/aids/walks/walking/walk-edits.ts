import { engineUrl } from '../../../../common/engine-api.ts'
import type { WalkEdit, WalkStep } from '../../../../common/records/walkthrough.ts'
import { openChange } from '../../../core/engine/page-api.ts'
import { postJson } from '../../../core/engine/requests.ts'
import { aidsState } from '../../../core/state/aids-state.ts'
import { redraw } from '../../../core/state/redraw.ts'
import { pageState } from '../../../core/state/state.ts'
import {
  currentStep,
  currentWalkthrough,
  hunkAt,
  keepWalk,
  tourState,
  walkKey,
  walkSteps,
} from '../../../core/walk-model.ts'
import { toast } from '../../../kit/toast.ts'
import { reviewFileOrder } from '../../../review/attention/attention.ts'
import { askWhy, closeWhyCard, whyCardOf } from '../../../review/lines/why.ts'
import { hunksOf } from '../../../review/model/worktree-files.ts'
import { openAiSheet } from '../../ai-source/ai-sheet.ts'
import { goToStep } from './steps.ts'

/** Makes the engine edit the open walkthrough. Returns true if that worked and the same one is still open. */
async function editWalk(edit: WalkEdit): Promise<boolean> {
  const key = walkKey()
  const { part } = tourState.tour ?? {}
  const reply = await postJson(engineUrl('POST /api/walkthrough/edit', openChange()), { ...edit, part }, FAILED)
  if (reply.walkthrough) keepWalk(key, { state: 'ready', walkthrough: reply.walkthrough })
  else toast(reply.error ?? FAILED)
  return reply.walkthrough !== undefined && walkKey() === key
}

const FAILED = "Couldn't change the walk"

/**
 * Returns the index for a new step: by line among the steps of its file, or else after the files that come before it in
 * `order`. `lineOf` returns the first line of a step.
 */
export function insertIndexForStep(
  steps: readonly WalkStep[],
  { file, line }: { file: string; line: number },
  lineOf: (step: WalkStep) => number,
  order: readonly string[],
): number {
  const first = steps.findIndex((step) => step.file === file)
  if (first >= 0) {
    const before = steps.findLastIndex((step) => step.file === file && lineOf(step) <= line)
    return before < 0 ? first : before + 1
  }
  const place = order.indexOf(file)
  return steps.findLastIndex((step) => order.indexOf(step.file) < place) + 1
}

function firstLineOf({ file, hunks, lines }: WalkStep): number {
  return lines?.[0] ?? hunkAt(file, Math.min(...hunks))?.newStart ?? 0
}

/** Adds an explanation to the walkthrough as a step, and opens that. */
export async function addWhyToWalk(key: string): Promise<void> {
  const card = whyCardOf(key)
  const walk = currentWalkthrough()
  if (card?.state !== 'ready' || !walk) return
  const { file, from, to, text } = card
  const hunks = [...hunksOf(file).entries()].flatMap(([at, { lines }]) =>
    lines.some(({ newNo = 0 }) => newNo >= from && newNo <= to) ? at : [],
  )
  const index = insertIndexForStep(walk.steps, { file, line: from }, firstLineOf, reviewFileOrder())
  const step = { file, hunks, lines: [from, to] as [number, number], text }
  if (!(await editWalk({ op: 'add', index, step }))) return
  closeWhyCard(key)
  tourState.tour ??= { at: pageState.openId!, step: 0 }
  goToStep(numberOf(index))
}

/** Returns the number of a step. Steps whose hunks no longer exist don't count. */
function numberOf(index: number): number {
  const { steps } = currentWalkthrough()!
  return steps.slice(0, index + 1).filter(({ file, hunks }) => hunks.some((at) => hunkAt(file, at))).length
}

/** Requests a text about the areas in the current step, which the walkthrough doesn't describe. */
export async function narrateStep(): Promise<void> {
  const step = currentStep()
  const { openId } = pageState
  if (!step || tourState.explainAreasBusy) return
  if (aidsState.storyOff) {
    openAiSheet()
    return
  }
  const { file, hunks } = step
  const numbers = hunks.flatMap((at) => hunkAt(file, at)!.lines.flatMap(({ newNo }) => newNo ?? []))
  if (numbers.length === 0) return
  tourState.explainAreasBusy = true
  redraw('pane')
  const key = walkKey()
  const reply = await askWhy({ file, from: Math.min(...numbers), to: Math.max(...numbers) }, 'step')
  // The user has opened another change. When they return, the engine has the answer in its cache.
  if (pageState.openId !== openId) return
  tourState.explainAreasBusy = false
  const index = currentWalkthrough()?.steps.findIndex((each) => each.file === file && each.hunks[0] === hunks[0]) ?? -1
  if (walkKey() === key) {
    if (reply.state === 'ready' && index >= 0)
      await editWalk({ op: 'narrate', index, step: { text: reply.answer.text } })
    else toast((reply.state === 'error' && reply.error) || "Couldn't explain these areas")
  }
  redraw('pane')
}

/** Removes the current step if the user has added it. */
export async function removeUserStep(): Promise<void> {
  const current = currentStep()
  const { tour } = tourState
  const index = currentWalkthrough()?.steps.findIndex(
    (step) =>
      step.user && step.file === current?.file && step.text === current.text && `${step.lines}` === `${current.lines}`,
  )
  if (!tour || index === undefined || index < 0 || !(await editWalk({ op: 'remove', index }))) return
  goToStep(Math.min(tour.step, walkSteps().length))
}
