import { expect, test } from 'vitest'
import { StoryError } from './models/answer.ts'
import { Runs } from './runs.ts'
import { createWriteRuns } from './write-runs.ts'

const fail = () => Promise.reject(new StoryError('No key'))
const FAILED = { state: 'error', error: 'No key' }

test('reports the progress of a text until it is written', async () => {
  const runs = new Runs()
  let tell = (_: unknown) => {}
  let end = () => {}
  const over = runs.start('a', (onPartial) => {
    tell = onPartial
    return new Promise<void>((resolve) => (end = resolve))
  })
  expect(runs.stateOf('a')).toEqual({ state: 'working' })
  tell('One')
  expect(runs.stateOf('a')).toEqual({ state: 'working', partial: 'One' })
  end()
  await over
  tell('Too late')
  expect(runs.stateOf('a')).toBeUndefined()
})

test('keeps an error until a reader gets it or the text is retried', async () => {
  const runs = new Runs()
  await runs.start('a', fail)
  expect([runs.stateOf('a'), runs.stateOf('a')]).toEqual([FAILED, FAILED])
  await runs.start('a', async () => {})
  expect(runs.stateOf('a')).toBeUndefined()

  const { readOrWrite } = createWriteRuns()
  const read = (go: boolean) => readOrWrite('a', { read: async () => null, write: fail, go, force: false })
  expect(await read(true)).toEqual({ state: 'working' })
  expect([await read(false), await read(false)]).toEqual([FAILED, { state: 'none' }])
})
