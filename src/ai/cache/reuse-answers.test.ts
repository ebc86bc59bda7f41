import { expect, test, vi } from 'vitest'
import type { ModelSettings } from '../models/model-settings.ts'
import { reuseAnswers } from './reuse-answers.ts'

const SETTINGS: ModelSettings = { apiKey: 'k', model: 'big', fileModel: 'small' }

test('asks a model once per prompt, even in parallel, unless a new answer is requested', async () => {
  let count = 0
  const ask = vi.fn(async (_: ModelSettings, prompt: string) =>
    prompt === 'empty' ? '{"files":[]}' : `{"nth":${++count}}`,
  )
  const complete = reuseAnswers('shop', ask)
  const answers = (prompt: string, more: Partial<ModelSettings> = {}) =>
    complete({ ...SETTINGS, ...more }, prompt, 'big')
  const [one, two, three, four] = [1, 2, 3, 4].map((nth) => `{"nth":${nth}}`)
  expect(await Promise.all([answers('a'), answers('a'), answers('b')])).toEqual([one, one, two])
  expect(await answers('a')).toBe(one)
  expect([await answers('a', { opinion: 'second' }), await answers('a')]).toEqual([three, one])
  expect([await answers('a', { anew: true }), await answers('a')]).toEqual([four, four])

  // Empty answers aren't stored.
  const before = ask.mock.calls.length
  await answers('empty')
  await answers('empty')
  expect(ask.mock.calls.length).toBe(before + 2)
})
