import { expect, test } from 'vitest'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { codeAt, nextPath } from './selection.ts'

test.each([
  { why: 'within what is lit the path grows', path: ['a'], id: 'c', next: ['a', 'c'] },
  { why: 'outside of it a new one begins', path: ['a', 'b'], id: 'z', next: ['z'] },
  { why: 'a node of the path leads back to it', path: ['a', 'b', 'c'], id: 'a', next: ['a'] },
  { why: 'the last one comes off', path: ['a', 'b'], id: 'b', next: ['a'] },
  { why: 'but not when one of its tabs is asked for', path: ['a', 'b'], id: 'b', tab: true, next: ['a', 'b'] },
])('$why', ({ path, id, tab = false, next }) => {
  expect(nextPath(path, id, tab, new Set(['a', 'b', 'c']))).toEqual(next)
})

test('a comment on an edited line holds the new code', () => {
  const hunks = [hunk(7, 7, ' one\n-two\n-gone\n+ TWO'), hunk(40, 39, '-last')]
  expect([7, 8, 9, 40, 99].map((line) => codeAt(hunks, line))).toEqual(['one', 'TWO', 'gone', 'last', undefined])
})
