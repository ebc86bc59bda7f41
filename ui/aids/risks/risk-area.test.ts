import { expect, test } from 'vitest'
import { riskAnchor, riskArea } from './risk-area.ts'

const file = { file: 'a', hunks: 4, step: [3] }

test.each([
  { does: 'is in its first hunk', hunks: [2, 1], area: 1 },
  { does: 'is in the hunk that the current step shows', hunks: [1, 3], area: 3 },
  { does: 'goes to the first when its own have gone', hunks: [7], area: 0 },
  { does: 'goes to the first when nobody knows where it is', hunks: [], area: 0 },
  { does: 'isn’t about another file', path: 'b', hunks: [1], area: undefined },
])('a risk $does', ({ path = 'a', hunks, area }) => {
  expect(riskArea([{ file: path, hunks }], file)).toBe(area)
})

test('a risk stands above its line, or above the hunk that doesn’t have it', () => {
  expect([riskAnchor(true, 60, [59, 60]), riskAnchor(true, 60, [1, 2]), riskAnchor(false, 1, [1])]).toEqual([60, 0, 0])
})
