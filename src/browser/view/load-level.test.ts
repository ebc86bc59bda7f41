import { expect, test } from 'vitest'
import { nextLevel } from './load-level.ts'

test('raises the level at once with the load, and lowers it by one after each calm half minute', () => {
  const loads: [load: number, seconds: number, level: number][] = [
    [1.5, 0, 0],
    [1.6, 5, 1],
    [2.6, 10, 2],
    [0.5, 15, 2],
    [0.5, 40, 2],
    [0.5, 45, 1],
    [1.6, 70, 1],
    [0.5, 100, 1],
    [0.5, 105, 0],
  ]
  let at = { level: 0, calmSince: 0 }
  const levels = loads.map(([load, seconds]) => {
    at = nextLevel(at, load, seconds * 1000)
    return [load, seconds, at.level]
  })
  expect(levels).toEqual(loads)
})
