import { expect, test } from 'vitest'
import { heapMb } from '../../test/support/heap.ts'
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
  expect(kept()).toBe('-4--3-')
  trees.keep('b', '5', 200 * MB)
  expect(kept()).toBe('-4--3-')

  LruCache.limitAll(100 * MB)
  expect(kept()).toBe('----3-')
})

test('keeps the values of the latest jobs, even if they need more than fits', () => {
  LruCache.limitAll(50 * MB)
  const [texts, parsed] = [new LruCache<number>(30 * MB), new LruCache<number>(30 * MB, { isSpare: true })]
  const kept = (cache: LruCache<number>) => Array.from('abcdefgh', (name) => (cache.get(name) ? name : '')).join('')
  /** Uses these values, and returns which texts are left, and how many parsed ones. */
  const job = (cache: LruCache<number>, names: string) => {
    LruCache.startJob(65 * MB)
    for (const name of names) cache.get(name) ?? cache.keep(name, 1, 10 * MB)
    return [kept(texts), kept(parsed).length]
  }
  expect(job(parsed, 'abcd')).toEqual(['', 4])
  expect(job(texts, 'abcd')).toEqual(['abcd', 2])
  expect(job(parsed, 'abcd')).toEqual(['abcd', 2])
  expect(job(texts, 'abcdefgh')).toEqual(['abcdef', 0])
  for (const _ of [1, 2]) expect(job(texts, 'abcdefgh')).toEqual(['abcdef', 0])

  for (const _ of 'later') LruCache.startJob(65 * MB)
  texts.keep('new', 1, 10 * MB)
  expect(kept(texts)).toBe('f')
})

test('keeps the values of open names, however many other jobs follow', () => {
  LruCache.limitAll(50 * MB)
  const cache = new LruCache<number>(100 * MB)
  const job = (names: string, name?: string) => {
    LruCache.startJob(100 * MB, name)
    for (const name of names) cache.get(name) ?? cache.keep(name, 1, 10 * MB)
  }
  const kept = () =>
    Array.from('abcdefghijk')
      .filter((name) => cache.get(name))
      .join('')
  job('a', 'left')
  job('b', 'right')
  // The second page opens a change that has already been analyzed.
  LruCache.keepFor(['left', 'right'])
  for (const name of 'cde') job(name, 'left')
  job('', 'right')
  LruCache.dropJob()
  for (const name of 'fghijk') job(name, 'other')
  expect(kept()).toBe('bdehijk')
  LruCache.shrinkAll(35 * MB)
  expect(kept()).toBe('bde')
  LruCache.keepFor(['left'])
  LruCache.shrinkAll(0)
  expect(kept()).toBe('de')
})

test('leaves a quarter of the memory to jobs without an open name', () => {
  LruCache.limitAll(50 * MB)
  const cache = new LruCache<number>(200 * MB)
  const job = (names: string, name: string) => {
    LruCache.startJob(100 * MB, name)
    for (const name of names) cache.get(name) ?? cache.keep(name, 1, 9 * MB)
  }
  LruCache.keepFor(['open'])
  job('abcdefghijk', 'open')
  for (const _ of 'later') job('', 'other')
  job('lm', 'other')
  expect(Array.from('lm').filter((name) => cache.get(name))).toHaveLength(2)
  expect(Array.from('abcdefghijk').filter((name) => cache.get(name))).toHaveLength(8)
})

test("doesn't keep the text that a name was cut from", () => {
  const cache = new LruCache<number>(MB)
  const before = heapMb()
  for (let n = 0; n < 100; n++) {
    const listing = Buffer.alloc(MB, `src/orders/order-${n}.ts `).toString()
    cache.keep(listing.slice(0, listing.indexOf(' ')), n, 1)
  }
  expect(heapMb() - before).toBeLessThan(30)
  expect(cache.get('src/orders/order-42.ts')).toBe(42)
})
