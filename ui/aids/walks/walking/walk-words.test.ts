import { expect, test } from 'vitest'
import { answerOrdinal, partFolder, partMinutes, splitFirstSentence } from './walk-words.ts'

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

test('estimates the time for a part, and counts answers', () => {
  expect([partMinutes(1), partMinutes(12)]).toEqual([1, 7])
  expect([0, 1, 2, 3, 4].map(answerOrdinal)).toEqual(['', '', ' · 2nd answer', ' · 3rd answer', ' · 4th answer'])
})
