import { expect, test } from 'vitest'
import { linkPath } from './link-paths.ts'

const rect = (column: number, row: number) => ({ x: 16 + 248 * column, y: 30 + 76 * row, width: 224, height: 60 })

/** Returns the horizontal parts of a path, each with its start, height and end. */
const levels = (d: string) => [...d.matchAll(/([\d.]+),([\d.]+)H([\d.]+)/g)].map((found) => found.slice(1).map(Number))

test('draws a link past a column below its row instead of behind the boxes', () => {
  const gap = expect.toSatisfy((y: number) => y > 30 + 60 && y < 30 + 76)
  expect(levels(linkPath(rect(0, 0), rect(3, 0)).d)).toEqual([[260, gap, 740]])
  expect(levels(linkPath(rect(3, 0), rect(0, 2)).d)).toEqual([[740, gap, 260]])
  expect(levels(linkPath(rect(0, 0), rect(1, 2)).d)).toEqual([])
})
