import { expect, test } from 'vitest'
import { sampleChange } from '../../../../test/support/page/sample-change.ts'
import { answerOrdinal, areaMinutes, changedAreas, partFolder, splitFirstSentence, stepMinutes } from './walk-words.ts'

test.each([
  ['Orders keep a credit. It is taken off the total.', 'Orders keep a credit.', 'It is taken off the total.'],
  ['Node 20.19 is needed! \n\nOlder ones fail.', 'Node 20.19 is needed!', 'Older ones fail.'],
  ['One line\nand another. And more.', 'One line\nand another. And more.', ''],
  ['Done.', 'Done.', ''],
  ['', '', ''],
])('splits off the first sentence of %j', (text, first, rest) => {
  expect(splitFirstSentence(text)).toEqual({ first, rest })
})

test('names the common folder of a part, if it is specific enough', () => {
  const folder = (...files: string[]) => partFolder({ files })
  expect(folder('a/b/c/d/x.ts', 'a/b/c/d/e/y.ts')).toBe('b/c/d')
  expect([folder('src/x.ts', 'src/y.ts'), folder('a/b/x.ts', 'a/c/x.ts')]).toEqual(['', ''])
})

test('estimates the reading time from steps, or from changed areas until there are any', () => {
  const analysis = sampleChange()
  const paths = analysis.files.map((file) => file.path)
  expect(changedAreas(analysis, [...paths, 'unknown.ts'])).toBe(analysis.files.flatMap((file) => file.hunks).length)
  expect([1, 10].map(stepMinutes)).toEqual([1, 7])
  expect([1, 20].map(areaMinutes)).toEqual([1, 7])
})

test('counts answers', () => {
  const counted = [0, 1, 2, 3, 4, 11, 12, 21, 112].map((place) => answerOrdinal(place).replace(/\D*(\d+..).*/, '$1'))
  expect(counted).toEqual(['', '', '2nd', '3rd', '4th', '11th', '12th', '21st', '112th'])
})
