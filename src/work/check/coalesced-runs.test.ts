import { expect, test } from 'vitest'
import { CoalescedRuns } from './coalesced-runs.ts'

/** Returns runs that don't end until the test calls `end`. */
function byHand() {
  const ends: (() => void)[] = []
  const rounds = new CoalescedRuns(() => new Promise((resolve) => ends.push(resolve)))
  const end = async () => {
    ends.at(-1)!()
    await new Promise(setImmediate)
  }
  return { rounds, end, begun: () => ends.length }
}

test('runs exactly once more, however often it was requested during a run', async () => {
  const { rounds, end, begun } = byHand()
  void rounds.request()
  await Promise.all([rounds.request(), rounds.request()])
  await end()
  expect(begun()).toBe(2)
  await end()
  expect(begun()).toBe(2)
})

test('nextRun waits for a run that started after the call, or not at all after stop', async () => {
  const { rounds, end } = byHand()
  const done: string[] = []
  void rounds.request()
  void rounds.nextRun().then(() => done.push('first'))
  await end()
  expect(done).toEqual([])
  // Agents may keep requesting runs.
  void rounds.request()
  await end()
  expect(done).toEqual(['first'])
  await end()

  void rounds.nextRun().then(() => done.push('second'))
  rounds.stop()
  await end()
  await rounds.nextRun()
  expect(done).toEqual(['first', 'second'])
})
