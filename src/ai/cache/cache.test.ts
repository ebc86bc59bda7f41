import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { home } from '../../base/state/home.ts'
import { cachedText, storeText } from './cache.ts'
import { hash, keyOf } from './cache-keys.ts'

test('shares entries between worktrees, and ignores damaged ones', () => {
  const key = keyOf.fileLine('small', 'a.ts', '+a')
  expect(key).toBe(hash('v4|small|a.ts|+a'))
  expect(cachedText('/code/shop', key)).toBeUndefined()
  const line = { role: 'Cart', change: 'Adds a', why: '', at: 1 }
  storeText('/code/shop', key, line)
  expect(cachedText('/other/shop', key)).toEqual(line)
  expect(cachedText('/code/shop', keyOf.fileLine('small', 'a.ts', '+b'))).toBeUndefined()
  expect(readdirSync(home('stories', 'shop'))).toEqual([`${key}.json`])
  writeFileSync(join(home('stories', 'shop'), `${key}.json`), '{"role": ')
  expect(cachedText('/code/shop', key)).toBeUndefined()
})

type Fields = Record<string, unknown>

test.each<[name: keyof typeof keyOf, given: unknown[]]>([
  ['answer', [{ server: 's', model: 'm', opinion: 'o' }, 'prompt']],
  ['fileLine', ['m', 'a.ts', '+a']],
  ['lastFileLine', ['m', '/shop', 'a.ts']],
  ['fileRole', ['m', '/shop', 'a.ts']],
  ['summary', ['m', ['line']]],
  ['lastSummary', ['/shop']],
  ['explanation', ['m', 'a.ts', '+a']],
  ['lastExplanation', ['/shop', 'a.ts']],
  ['impactLine', ['m', 'a.ts', 'a()', '+a']],
  ['why', [{ brief: false, model: 'm', file: 'a.ts', from: 1, to: 2, diff: '+a', selected: 'a' }]],
  ['walkPlan', ['m', '/shop']],
  ['walkthrough', ['m', '+a']],
  ['lastWalkthrough', ['/shop', 'part']],
  ['commentWalk', ['m', 'c1', 'now', '+a']],
  ['commentWalks', ['/shop']],
  ['risks', ['m', { rules: 1 }, [['a.ts', []]]]],
  ['lastRisks', ['/shop', 'part']],
  ['lastOfAllRisks', ['/shop']],
])('the key of "%s" depends on everything that the text depends on', (name, given) => {
  const key = keyOf[name] as (...given: unknown[]) => string
  const others = given.flatMap((value, at) => {
    const isFields = typeof value === 'object' && !Array.isArray(value)
    const changed = isFields
      ? Object.keys(value as Fields).map((field) => ({ ...(value as Fields), [field]: 'other' }))
      : [Array.isArray(value) ? ['other'] : 'other']
    return changed.map((other) => key(...given.with(at, other)))
  })
  expect(new Set([key(...given), ...others]).size).toBe(others.length + 1)
})
