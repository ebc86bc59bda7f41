import { expect, test } from 'vitest'
import { riskAnchor, riskArea } from './risk-area.ts'

const file = { file: 'a', hunks: 4, step: [3] }

test.each([
  { does: 'is in its first hunk', hunks: [2, 1], area: 1 },
  { does: 'is in the hunk that the current step shows', hunks: [1, 3], area: 3 },
  { does: 'is in the first hunk if its own are gone', hunks: [7], area: 0 },
  { does: 'is in the first hunk if its place is unknown', hunks: [], area: 0 },
  { does: 'isn’t shown in another file', path: 'b', hunks: [1], area: undefined },
])('a risk $does', ({ path = 'a', hunks, area }) => {
  expect(riskArea([{ file: path, hunks }], file)).toBe(area)
})

test('shows a risk above its line, or above a hunk without that line', () => {
  expect([riskAnchor(true, 60, [59, 60]), riskAnchor(true, 60, [1, 2]), riskAnchor(false, 1, [1])]).toEqual([60, 0, 0])
})
