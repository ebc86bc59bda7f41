import { expect, test, vi } from 'vitest'
import { askJson, NotJson, objectWith, parseJson, StoryError, storyError } from './answer.ts'

test.each([
  '{"a": 1}',
  '<think>{"a": 2}</think>\n{"a": 1}',
  '```json\n{"a": 1}\n```',
  'Here it is: {"a": 1}. Good luck!',
  '<Thinking>\n</Thinking>{"a": 1,\n}',
])('reads the object in %j', (answer) => {
  expect(parseJson(answer)).toEqual({ a: 1 })
})

test("asks again once if the answer isn't JSON, but not after other errors", async () => {
  const cut = vi.fn(async () => '{"a": 1')
  await expect(askJson(cut)).rejects.toThrow(NotJson)
  expect(cut).toHaveBeenCalledTimes(2)
  const refused = vi.fn(async () => {
    throw new StoryError('No credit')
  })
  await expect(askJson(refused)).rejects.toThrow('No credit')
  expect(refused).toHaveBeenCalledOnce()
  const answers = ['', '{"a": 1}']
  expect(await askJson(async () => answers.shift()!)).toEqual({ a: 1 })
  const others = ['{"answer": {"a": 1}}', '{"a": ""}']
  expect(await askJson(async () => others.shift()!, objectWith('a', 'b'))).toEqual({ a: '' })
})

test('turns any error into one short sentence', () => {
  expect(storyError(new StoryError('No credit'))).toBe('No credit')
  expect(storyError('x'.repeat(200))).toBe(`Couldn't write the story: ${'x'.repeat(134)}`)
})
