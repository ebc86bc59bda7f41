import { expect, test } from 'vitest'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { keyOf } from './cache-keys.ts'
import { lastOf, type OfChange, storeLast } from './earlier.ts'

function of(change: string, paths: readonly string[]): OfChange {
  const files = paths.map((path) => ({
    path,
    layer: 'other',
    status: 'modified' as const,
    added: 1,
    removed: 1,
    hunks: [],
  }))
  return { repo: 'shop', worktree: '/shop', change, analysis: { ...sampleChange(), files } }
}

test('returns an earlier text only for the same change, while most of its files are still changed', () => {
  const key = keyOf.lastSummary('/shop')
  const summary = { inputs: [], summary: 'Opens it', at: 1 }
  storeLast(of('cards', ['a.ts', 'b.ts', 'c.ts']), key, summary, ['a.ts', 'b.ts', 'c.ts'])
  expect(lastOf(of('cards', ['a.ts', 'b.ts', 'd.ts']), key)).toEqual(summary)
  expect(lastOf(of('cards', ['a.ts', 'd.ts']), key)).toBeUndefined()
  expect(lastOf(of('cards', ['a.ts', 'd.ts']), key, true)).toEqual(summary)
  expect(lastOf(of('refunds', ['a.ts', 'b.ts', 'c.ts']), key)).toBeUndefined()
})
