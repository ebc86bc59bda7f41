import { expect, test } from 'vitest'
import { hunk, sampleChange } from '../../../test/support/page/sample-change.ts'
import { keyOf } from './cache-keys.ts'
import { lastOf, type OfChange, storeLast } from './earlier.ts'

const FIRST = { 'a.ts': '-old a\n+const a = 1\n+const b = 2', 'b.ts': '-old b\n+open(a)' }

function change(worktree: string, files: Record<string, string>, place = 'main'): OfChange {
  const changed = Object.entries(files).map(([path, lines]) => {
    return { path, layer: 'other', status: 'modified' as const, added: 1, removed: 1, hunks: [hunk(1, 1, lines)] }
  })
  return { repo: 'shop', worktree, place, analysis: { ...sampleChange(), files: changed } }
}

test.each([
  ['one of its files is written anew', true, { ...FIRST, 'b.ts': '-old b\n+close(a)' }, 'main'],
  ['it grows', true, { ...FIRST, 'c.ts': '+c()', 'd.ts': '+d()', 'e.ts': '+e()' }, 'main'],
  ['it goes on elsewhere', true, { ...FIRST, 'b.ts': '-old b\n+open(a)\n+close(b)' }, 'other'],
  ['other files are changed', false, { 'c.ts': '+c()', 'd.ts': '+d()' }, 'main'],
  ['most of its files are as they were', false, { 'c.ts': '+c()' }, 'main'],
  [
    'the same files are changed for another task',
    false,
    { 'a.ts': '-old a\n+play()', 'b.ts': '-old b\n+stop()' },
    'other',
  ],
])('an earlier text of a change, when %s: %s', (what, isShown, files, place) => {
  const key = keyOf.lastSummary(what)
  const summary = { inputs: [], summary: 'Opens it', at: 1 }
  storeLast(change(what, FIRST), key, summary, Object.keys(FIRST))
  expect(lastOf(change(what, files, place), key)).toEqual(isShown ? summary : undefined)
})
