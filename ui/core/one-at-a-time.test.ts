import { expect, test } from 'vitest'
import { oneAtATime } from './one-at-a-time.ts'

test('what is asked for during a job is done by one more, with all wishes', async () => {
  const runs: unknown[][] = []
  const held: (() => void)[] = []
  const letGo = () => {
    for (const done of held.splice(0)) done()
  }
  const load = oneAtATime(async (id, go?: boolean, force?: boolean) => {
    runs.push([id, go, force])
    await new Promise<void>((done) => held.push(done))
  })
  const first = load('a')
  const later = [load('a', true), load('a'), load('a', false, true)]
  const other = load('b')
  expect(runs.map(([id]) => id)).toEqual(['a', 'b'])
  letGo()
  await Promise.all([first, other])
  await expect.poll(() => held.length).toBe(1)
  letGo()
  await Promise.all(later)
  expect(runs.slice(2)).toEqual([['a', true, true]])
})
