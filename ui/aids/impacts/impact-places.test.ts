import { expect, test } from 'vitest'
import { linesNaming, windowsAround } from './impact-places.ts'

test.each([
  { marks: [10, 18], windows: ['7-21'] },
  { marks: [19, 10], windows: ['7-13', '16-22'] },
  { marks: [2, 2, 0, 41], windows: ['1-5'] },
  { marks: [39], windows: ['36-40'] },
])('shows lines $windows around $marks of 40', ({ marks, windows }) => {
  expect(windowsAround(marks, 40).map(({ from, to }) => `${from}-${to}`)).toEqual(windows)
})

test.each([
  { name: 'redeemCard', found: [2] },
  { name: '/api/orders/:id', found: [1, 4] },
  { name: '/api/pay/{id}', found: [] },
  { name: '/:id', found: [] },
])('finds $name on lines $found', ({ name, found }) => {
  const lines = ["fetch('/api/orders/' + id)", 'redeemCard(pay)', 'redeemCards()', '// all orders']
  expect(linesNaming(lines, name)).toEqual(found)
})
