import { expect, test } from 'vitest'
import { joinWishes, oneAtATime } from './one-at-a-time.ts'

test('combines the calls during a run into a single run after it, with all options', async () => {
  const runs: unknown[][] = []
  const held: (() => void)[] = []
  const letGo = () => {
    for (const done of held.splice(0)) done()
  }
  const load = oneAtATime(async (id, wishes: { go?: boolean; force?: boolean }) => {
    runs.push([id, wishes])
    await new Promise<void>((done) => held.push(done))
  }, joinWishes)
  const first = load('a', {})
  const later = [load('a', { go: true }), load('a', {}), load('a', { go: false, force: true })]
  const other = load('b', {})
  expect(runs.map(([id]) => id)).toEqual(['a', 'b'])
  letGo()
  await Promise.all([first, other])
  await expect.poll(() => held.length).toBe(1)
  letGo()
  await Promise.all(later)
  expect(runs.slice(2)).toEqual([['a', { go: true, force: true }]])
})
