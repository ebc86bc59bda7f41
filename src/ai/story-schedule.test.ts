import { expect, test } from 'vitest'
import type { Story, StoryFile } from '../../common/records/story.ts'
import { keptOnError, planStory, type StoryAsk, type StoryState } from './story-schedule.ts'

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
