import { expect, test } from 'vitest'
import type { WalkStep } from '../../../common/records/walkthrough.ts'
import { insertIndexForStep } from '../../aids/walks/walking/walk-edits.ts'
import { linesBetween } from './selection.ts'

test.each([
  [10, 250, [10, 209, true]],
  [250, 10, [51, 250, true]],
  [1, 200, [1, 200, false]],
  [7, 7, [7, 7, false]],
])('limits a selection from line %i to %i', (anchor, other, expected) => {
  const { from, to, isCut } = linesBetween(anchor, other)
  expect([from, to, isCut]).toEqual(expected)
})

test.each([
  ['b.ts', 40, 2],
  ['b.ts', 10, 1],
  ['b.ts', 90, 3],
  ['c.ts', 1, 3],
  ['a.ts', 1, 1],
  ['generated.ts', 1, 0],
])('inserts a step for %s:%i at index %i', (file, line, expected) => {
  const step = (path: string, from: number): WalkStep => ({ file: path, hunks: [0], text: '', lines: [from, from] })
  const steps = [step('a.ts', 1), step('b.ts', 30), step('b.ts', 50), step('d.ts', 1)]
  const order = ['a.ts', 'b.ts', 'c.ts', 'd.ts']
  expect(insertIndexForStep(steps, { file, line }, ({ lines }) => lines![0], order)).toBe(expected)
})
