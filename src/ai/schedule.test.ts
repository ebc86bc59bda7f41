import { expect, test } from 'vitest'
import type { Comment } from '../../common/records/comments.ts'
import type { Risk, RiskSet } from '../../common/records/risks.ts'
import type { Story, StoryFile } from '../../common/records/story.ts'
import { countRisks, keptOnError, planStory, type StoryAsk, type StoryState } from './schedule.ts'

const quiet: StoryState = {
  now: 1_000_000,
  lastAuto: 0,
  gapMs: 120_000,
  current: false,
  summarized: false,
  older: false,
  watched: false,
  hasAgents: false,
  summaryWaits: false,
}
const later = (delayMs: number, reason: string) => ({ write: 'later', delayMs, reason })

test.each<[string, StoryAsk, Partial<StoryState>, object]>([
  ['quiet code is left to settle', { summarize: true, delayMs: 60_000 }, {}, later(60_000, 'quiet')],
  ['an agent may go on editing', { delayMs: 90_000 }, { hasAgents: true }, later(90_000, 'agent')],
  ['not so soon after the last one', { delayMs: 60_000 }, { lastAuto: 970_000 }, later(90_000, 'gap')],
  ['at once for who looks at it', { delayMs: 60_000 }, { lastAuto: 970_000, watched: true }, { write: 'now' }],
  [
    'at once for a person',
    { manual: true },
    { lastAuto: 999_999, older: true, current: true, summarized: true },
    { write: 'now' },
  ],
  ['never by itself for older work', {}, { older: true }, { write: 'nothing' }],
  ['nothing is new', { summarize: true }, { current: true, summarized: true }, { write: 'nothing' }],
  ['the summary is still missing', { summarize: true }, { current: true }, { write: 'now' }],
  ['what waits with a summary stays', { delayMs: 90_000 }, { summaryWaits: true }, { write: 'nothing' }],
  ['and lines are written before it', {}, { summaryWaits: true, watched: true }, { write: 'lines' }],
])('%s', (_, ask, state, plan) => {
  expect(planStory(ask, { ...quiet, ...state })).toEqual(plan)
})

test('a failed write keeps what could be read, and nothing that is “being written”', () => {
  const file = { path: 'a.ts', id: 'a', kind: 'code', affects: [] } as StoryFile
  const story: Story = { state: 'working', model: 'old', files: [{ ...file, pending: { state: 'writing' } }] }
  const failed = { files: [file], model: 'm', state: 'error', error: 'No credit' }
  expect(keptOnError(story, 'm', 'No credit')).toEqual(failed)
  expect(keptOnError(undefined, 'm', 'No credit')).toEqual({ ...failed, files: [] })
  const readable = { ...story, summary: 'Takes credit', files: [{ ...file, change: 'Adds it' }, file] }
  expect(keptOnError(readable, 'm', 'No credit')).toEqual({
    ...readable,
    files: [{ ...file, change: 'Adds it', stale: true }, file],
    model: 'm',
    state: 'ready',
    error: 'No credit',
    summaryStale: true,
  })
})

test('counts what waits for the reviewer, and tells that an agent is at it', () => {
  const risk = (key: string, more: Partial<Risk>) => ({ key, tier: 'must', kind: 'money', ...more }) as Risk
  const risks = [
    risk('a', {}),
    risk('b', { tier: 'check' }),
    risk('c', { state: 'fixed' }),
    risk('d', { kind: 'data' }),
  ]
  const last = { risks } as RiskSet
  expect(countRisks(last, [], { a: 'checked' })).toEqual({ must: 1, check: 1, mustKind: 'data' })
  const comment = { status: 'open', source: { kind: 'risk', key: 'a' } } as unknown as Comment
  expect(countRisks(last, [comment])).toEqual({ must: 2, check: 1, mustKind: 'money', fixing: true })
  expect(countRisks(last, [comment], { a: 'wrong', b: 'checked', d: 'wrong' })).toBeUndefined()
  expect(countRisks(undefined, [comment])).toBeUndefined()
})
