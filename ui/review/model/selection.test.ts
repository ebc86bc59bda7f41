import { expect, test } from 'vitest'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { codeAt, nextPath } from './selection.ts'

test.each([
  { why: 'extends the path with a highlighted node', path: ['a'], id: 'c', next: ['a', 'c'] },
  { why: 'starts a new path with any other node', path: ['a', 'b'], id: 'z', next: ['z'] },
  { why: 'returns to a node on the path', path: ['a', 'b', 'c'], id: 'a', next: ['a'] },
  { why: 'removes the last node', path: ['a', 'b'], id: 'b', next: ['a'] },
  { why: 'keeps the last node if a tab is requested', path: ['a', 'b'], id: 'b', tab: true, next: ['a', 'b'] },
])('$why', ({ path, id, tab = false, next }) => {
  expect(nextPath(path, id, tab, new Set(['a', 'b', 'c']))).toEqual(next)
})

test('returns the current code of a line, or else that of a removed one', () => {
  const hunks = [hunk(7, 7, ' one\n-two\n-gone\n+ TWO'), hunk(40, 39, '-last')]
  expect([7, 8, 9, 40, 99].map((line) => codeAt(hunks, line))).toEqual(['one', 'TWO', 'gone', 'last', undefined])
})
