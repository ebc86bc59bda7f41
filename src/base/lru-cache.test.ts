import { expect, test } from 'vitest'
import { LruCache } from './lru-cache.ts'

const MB = 1024 * 1024

test('evicts the least recently used value when a cache or all caches together are full', () => {
  LruCache.limitAll(192 * MB)
  const [texts, trees] = [new LruCache<string>(150 * MB), new LruCache<string>(150 * MB)]
  const kept = () => ['a', 'b', 'c'].flatMap((name) => [texts, trees].map((memory) => memory.get(name) ?? '-')).join('')
  texts.keep('a', '1', 70 * MB)
  texts.keep('b', '2', 70 * MB)
  texts.get('a')
  texts.keep('c', '3', 70 * MB)
  expect(kept()).toBe('1---3-')

  // `texts` takes 140 MB of the shared 192 MB, so one of its two values has to go.
  trees.keep('a', '4', 60 * MB)
  expect(kept()).toBe('14----')
  trees.keep('b', '5', 200 * MB)
  expect(kept()).toBe('14----')

  LruCache.limitAll(100 * MB)
  expect(kept()).toBe('-4----')
})

test('keeps the values of the latest jobs if they need more than fits', () => {
  LruCache.limitAll(50 * MB)
  const [texts, trees] = [new LruCache<number>(30 * MB), new LruCache<number>(30 * MB, { isStrict: true })]
  const job = (memory: LruCache<number>, names: string) => {
    LruCache.startJob(60 * MB)
    return Array.from(names, (name) => memory.get(name) ?? memory.keep(name, 0, 10 * MB)).length
  }
  const kept = (memory: LruCache<number>) =>
    Array.from('abcdefgh')
      .filter((name) => memory.get(name) !== undefined)
      .join('')
  job(trees, 'abcd')
  job(texts, 'abcd')
  expect([kept(trees), kept(texts)]).toEqual(['ab', 'abc'])
  for (const _ of [1, 2, 3, 4]) job(texts, 'abcdefgh')
  expect([kept(trees), kept(texts)]).toEqual(['', 'abcde'])
  for (const _ of [1, 2, 3, 4, 5]) job(texts, 'gh')
  expect(kept(texts)).toBe('gh')
})
