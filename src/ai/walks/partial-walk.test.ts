import { expect, test } from 'vitest'
import { partialWalk } from './partial-walk.ts'

test('reads a walkthrough from an answer that is cut off at any character', () => {
  const steps = [{ file: 'a.ts', hunks: ['H0'], text: 'Opens "{" and \\ [' }, { file: 'b.ts' }]
  const answer = JSON.stringify({ intro: 'Say "hi"', steps, outro: 'Done' })
  const seen = new Set<string>()
  for (let length = 0; length <= answer.length; length++) seen.add(JSON.stringify(partialWalk(answer.slice(0, length))))
  const intro = 'Say "hi"'
  expect([...seen].map((text) => text && JSON.parse(text))).toEqual([
    undefined,
    { intro, steps: [] },
    { intro, steps: steps.slice(0, 1) },
    { intro, steps },
  ])
})
