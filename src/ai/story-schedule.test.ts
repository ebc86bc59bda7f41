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
  ['waits until the code is quiet', { summarize: true, delayMs: 60_000 }, {}, later(60_000, 'quiet')],
  ['waits while an agent may continue editing', { delayMs: 90_000 }, { hasAgents: true }, later(90_000, 'agent')],
  ['keeps a minimum time between two stories', { delayMs: 60_000 }, { lastAuto: 970_000 }, later(90_000, 'gap')],
  [
    'writes at once if the user is looking',
    { delayMs: 60_000 },
    { lastAuto: 970_000, watched: true },
    { write: 'now' },
  ],
  [
    'writes at once on request, even for an older change',
    { manual: true },
    { lastAuto: 999_999, older: true, current: true, summarized: true },
    { write: 'now' },
  ],
  ['writes nothing for an older change', {}, { older: true }, { write: 'nothing' }],
  [
    'writes nothing if the story is current',
    { summarize: true },
    { current: true, summarized: true },
    { write: 'nothing' },
  ],
  ['writes a missing summary', { summarize: true }, { current: true }, { write: 'now' }],
  ['keeps a timer that will write the summary', { delayMs: 90_000 }, { summaryWaits: true }, { write: 'nothing' }],
  [
    'writes lines before the summary if the user is looking',
    {},
    { summaryWaits: true, watched: true },
    { write: 'lines' },
  ],
])('%s', (_, ask, state, plan) => {
  expect(planStory(ask, { ...quiet, ...state })).toEqual(plan)
})

test('keeps the readable texts of a story after an error, and resets its progress', () => {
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
