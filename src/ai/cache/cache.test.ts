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
