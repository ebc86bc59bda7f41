import { expect, test } from 'vitest'
import type { WorkItem } from '../../common/records/work.ts'
import { firstPicks, pickable } from './work-pick.ts'

const day = 24 * 60 * 60_000
const now = 100 * day
const change = (id: string, more: object = {}) =>
  ({ id, repoPath: '/shop', agents: [], pr: null, openAsks: 0, newAnswers: 0, ...more }) as unknown as WorkItem

test('lists the latest changes first, and leaves out reviews', () => {
  const changes = [
    change('old', { touchedAt: 1 }),
    change('agent', { touchedAt: 1, agents: [{ lastSeen: 5 }] }),
    change('review', { review: {} }),
    change('elsewhere', { repoPath: '/web' }),
    change('new', { touchedAt: 9 }),
  ]
  expect(pickable(changes, '/shop').map((each) => each.id)).toEqual(['new', 'agent', 'old'])
})

test('selects recent and active changes, or else the first three open ones', () => {
  const merged = change('merged', { pr: { state: 'MERGED' }, touchedAt: now })
  const rest = ['a', 'b', 'c', 'd'].map((id) => change(id, { touchedAt: now - 3 * day }))
  expect(firstPicks([merged, ...rest], now)).toEqual(['a', 'b', 'c'])
  const asks = change('asks', { openAsks: 1 })
  const recent = change('recent', { touchedAt: now - 3 * day + 1 })
  expect(firstPicks([merged, ...rest, asks, recent], now)).toEqual(['asks', 'recent'])
})
