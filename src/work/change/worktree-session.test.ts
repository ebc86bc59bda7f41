import { expect, test } from 'vitest'
import { workSince } from './worktree-session.ts'

const ENGINE_START = new Date(performance.timeOrigin).toISOString()
const time = (at: number) => new Date(at).toISOString()

test.each<[string, Partial<Parameters<typeof workSince>[0]>, string | undefined]>([
  ['all once it is analyzed', { readAt: 6 }, undefined],
  ['all if it cannot be analyzed', { analyzedAt: 6, analysisError: 'Out of memory' }, undefined],
  ['none from before it started until then', { readAt: 4 }, time(5)],
  ['none from before it started after an earlier failure', { analyzedAt: 4, analysisError: 'Failed' }, time(5)],
  ['none from before it replaced another one until it is analyzed', { switchedAt: 7, readAt: 6 }, time(7)],
  ['all if the clock was set back since it started', { startedAt: Date.now() + 3_600_000, readAt: 6 }, undefined],
  ['those written since it ended', { active: false, endedAt: 8, readAt: 6 }, time(8)],
  ['those written since the engine started if there was no change', { active: false, startedAt: 0 }, ENGINE_START],
])('comments that belong to a change: %s', (_, work, since) => {
  expect(workSince({ active: true, startedAt: 5, ...work })).toBe(since)
})
