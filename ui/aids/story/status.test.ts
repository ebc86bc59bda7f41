import { expect, test } from 'vitest'
import type { Story, StoryFile } from '../../../common/records/story.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { agoShort, freshnessStatus, pendingEditsStatus, statusWords, storyErrorStatus } from './status.ts'

const NOW = 1_000_000
const agent = { key: 'claude:1', kind: 'claude', sessionId: '1', name: 'Claude Code', lastSeen: 1 } as const
const file = (path: string, more: Partial<StoryFile> = {}): StoryFile => {
  return { path, id: `file:${path}`, kind: 'code', affects: [], ...more }
}
const story = (more: Partial<Story>): Story => ({ state: 'ready', model: 'm', files: [file('a.ts')], ...more })
const waits = (seconds: number, reason: 'gap' | 'quiet' = 'quiet') =>
  story({ waiting: { until: NOW + seconds * 1000, reason } })

test.each<[words: string | undefined, story: Story, path?: string, working?: true]>([
  ['writes in ~5s · Write now', waits(-9)],
  ['writes in ~35s · Write now', waits(33)],
  ['writes in ~60s · Write now', waits(60)],
  ['next update in ~2 min · Write now', waits(90, 'gap')],
  ['waits for Claude Code to pause · Write now', waits(33), undefined, true],
  [undefined, story({})],
  ['writing · 0/1 file', story({ state: 'working' })],
  ['writing summary', story({ state: 'working', files: [file('a.ts', { change: 'Adds it' })] })],
  [
    'queued · 0 files ahead',
    story({ state: 'working', files: [file('a.ts', { pending: { state: 'queued' } as never })] }),
    'a.ts',
  ],
  ['updating', story({ state: 'working' }), 'a.ts'],
  ["Couldn't update · Retry", story({ state: 'error' })],
  // With an error, the state is "ready" if older texts can still be shown.
  ['No credit left · Retry', story({ error: 'No credit left.' })],
])('shows "%s" for an outdated line', (words, story, path, working) => {
  const change = workItem('a', { agents: working ? [{ ...agent, state: 'working' }] : [] })
  const status = freshnessStatus({ story, change, now: NOW }, { path, stale: true, writtenAt: NOW })
  expect(status && statusWords(status)).toBe(words)
})

test.each([
  ['Ollama doesn’t answer at 127.0.0.1:11434.', 'Ollama doesn’t answer'],
  ['No credit left.', 'No credit left'],
  [`The model answered with ${'a long page '.repeat(5)}`, "Couldn't write"],
])('shortens an error, and shows all of it in the tooltip: %s', (error, text) => {
  expect(storyErrorStatus({ error }, 'No')).toEqual({ text, tip: error.trim(), action: { label: 'Retry' } })
})

test('shows the first edited files, and which agent is editing', () => {
  const files = Array.from({ length: 7 }, (_, at) => `src/${at}.ts`)
  const pending = { state: 'queued', since: 1, files } as const
  const about = (more: object) => ({ story: null, now: NOW, change: workItem('a', { pending, ...more }) })
  expect(pendingEditsStatus(about({}), null)).toMatchObject({
    text: 'edits detected',
    tip: 'Edited 0.ts, 1.ts, 2.ts, 3.ts, 4.ts and 2 more.',
  })
  const agents = [{ ...agent, state: 'working' }]
  expect(pendingEditsStatus(about({ agents }), null)?.text).toBe('Claude Code is editing')
  const running = { ...pending, state: 'running', startedAt: 5 }
  expect(pendingEditsStatus(about({ agents, pending: running }), null)).toMatchObject({
    text: 'analyzing 7 edits',
    since: 5,
  })
  const landed = { text: 'updated', until: NOW + 1 }
  expect(pendingEditsStatus(about({ pending: undefined }), landed)?.text).toBe('updated')
  expect(pendingEditsStatus(about({ pending: undefined }), { ...landed, until: NOW })).toBeUndefined()
})

test.each([
  [undefined, ''],
  [NOW - 20_000, 'just now'],
  [NOW - 5 * 60_000, '5m ago'],
  [NOW - 90 * 60_000, '2h ago'],
])('formats %s as "%s"', (time, text) => {
  expect(agoShort(time, NOW)).toBe(text)
})
