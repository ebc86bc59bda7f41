import { beforeEach, expect, test } from 'vitest'
import type { CommentWalk, WalkStep, Walkthrough } from '../../common/records/walkthrough.ts'
import { hunk, sampleChange } from '../../test/support/page/sample-change.ts'
import { movesSince } from './change/lines-now.ts'
import { pageState } from './state/state.ts'
import {
  currentPart,
  currentStep,
  followWalks,
  hasWalkPlan,
  type KeptPlan,
  keepWalk,
  onSplitOverview,
  partDone,
  stepLine,
  type Tour,
  tourState,
  walkKey,
  walkPlanCache,
  walkSteps,
  walkthroughCache,
} from './walk-model.ts'

const ORDERS = 'src/services/OrderService.ts'

const step = (file: string, ...hunks: number[]): WalkStep => ({ file, hunks, text: '' })
const walk = (...steps: WalkStep[]): Walkthrough => ({ intro: '', steps, leftOut: 0, model: '', at: 0 })

beforeEach(() => {
  Object.assign(pageState, { openId: 'a', analysisOf: 'a', analysis: sampleChange() })
  tourState.tour = null
  walkthroughCache.clear()
  walkPlanCache.clear()
})

test.each<[string, Tour | null]>([
  ['a', null],
  ['b', { at: 'b', step: 2 }],
  ['b|part|0', { at: 'b', step: 0, part: 0 }],
  ['b|cw|c1|2026-01-05', { at: 'b', step: 1, sub: { id: 'c1', at: '2026-01-05' } }],
])('returns the key %s for a walkthrough', (key, tour) => {
  tourState.tour = tour
  expect(walkKey()).toBe(key)
})

test('keeps steps on their code after an edit, even if the engine sends the old ones again', () => {
  const before = pageState.analysis!
  const after = sampleChange()
  const file = after.files.find(({ path }) => path === ORDERS)!
  const [old] = file.hunks
  const lines = old!.lines.map((line) => ({ ...line, ...(line.newNo && { newNo: line.newNo + 1 }) }))
  file.hunks = [hunk(0, 1, '+import a'), { ...old!, newStart: old!.newStart + 1, lines }]
  const told = { ...walk({ ...step(ORDERS, 0), lines: [14, 15] }, step('schema.graphql', 0)), at: 5 }
  walkthroughCache.set('a', { state: 'ready', walkthrough: told })
  followWalks(movesSince(before, after))
  pageState.analysis = after
  const moved = [{ ...step(ORDERS, 1), lines: [15, 16] }, step('schema.graphql', 0)]
  expect(walkSteps()).toEqual(moved)
  const added = { ...step(ORDERS, 0), text: 'New' }
  keepWalk('a', { state: 'ready', walkthrough: { ...told, steps: [added, ...told.steps], stale: true } })
  expect(walkSteps()).toEqual([added, ...moved])
  keepWalk('a', { state: 'ready', walkthrough: told })
  expect(walkSteps()).toEqual(told.steps)
})

test('skips steps whose code is gone, and uses the own diffs of an answer', () => {
  const change = walk(step('gone.ts', 0), step(ORDERS, 3, 0), step(ORDERS, 1))
  walkthroughCache.set('a', { state: 'ready', walkthrough: change })
  tourState.tour = { at: 'a', step: 1 }
  expect(walkSteps()).toEqual([step(ORDERS, 0)])
  expect(walkSteps()).toBe(walkSteps())
  expect(stepLine(currentStep()!)).toBe(14)
  tourState.tour.step = 2
  expect(currentStep()).toBeUndefined()

  const diffs = [{ path: 'gone.ts', hunks: [hunk(3, 3, '-a'), hunk(9, 8, ' b\n-c')] }]
  const answer: CommentWalk = { ...walk(step('gone.ts', 1), step(ORDERS, 0)), diffs, changedAgain: [] }
  tourState.tour = { at: 'a', step: 1, sub: { id: 'c1', at: 't' } }
  walkthroughCache.set(walkKey(), { state: 'ready', walkthrough: answer })
  expect(walkSteps()).toEqual([step('gone.ts', 1)])
  expect(stepLine(currentStep()!)).toBe(8)

  pageState.analysisOf = null
  expect(walkSteps()).toEqual([])
})

const parts = [{ title: 'Cards', goal: '', files: ['src/new.ts'] }]
const plan = { parts, smallEdits: [], model: '', at: 0 }

test.each<[KeptPlan | undefined, boolean]>([
  [undefined, false],
  [{ state: 'small' }, false],
  [{ state: 'error', error: 'No' }, false],
  [{ state: 'error', error: 'No', plan }, true],
  [{ state: 'working' }, true],
])('decides whether to split a walkthrough into parts: %#', (known, split) => {
  if (known) walkPlanCache.set('a', known)
  tourState.tour = { at: 'a', step: 0 }
  expect([hasWalkPlan(), onSplitOverview()]).toEqual([split, split])
  tourState.tour.part = 0
  expect(onSplitOverview()).toBe(false)
  expect(currentPart()).toBe(known?.plan?.parts[0])
})

test('counts a part as done when all its files are viewed', () => {
  expect(partDone(parts[0]!)).toBe(false)
  expect(partDone({ ...parts[0]!, files: [] })).toBe(true)
})
