import { statSync } from 'node:fs'
import { expect, test } from 'vitest'
import { writeFiles } from '../../test/support/scratch.ts'
import { openShare } from '../../test/support/services/open-share.ts'
import { home } from '../base/state/home.ts'
import type { SharedWalk } from './clean-share.ts'
import { findShare, forgetShare, loadShares, rememberShare, sealShare, shareUrl, validWalkKey } from './share.ts'

test('opens a walkthrough only with the key of its own link', async () => {
  const step = { file: 'a.ts', text: 'Ünder “way”', hunks: [] }
  const walk: SharedWalk = { v: 1, title: 'Carts', at: '', files: 1, added: 0, removed: 0, steps: [step, step] }
  const [one, two] = [await sealShare(walk), await sealShare(walk)]
  const sealed = new Map([['1', one.data]])
  expect(one.key).toMatch(/^[\w-]{43}$/)
  expect(openShare(shareUrl('1', one.key), sealed)).toEqual(walk)
  expect(() => openShare(shareUrl('1', two.key), sealed)).toThrow()
})

test('stores links by walk key, in a file that only the user can read', () => {
  writeFiles(home(), { 'shares.json': '[1]' })
  expect([loadShares(), findShare('constructor')]).toEqual([{}, undefined])
  const link = { id: '1', url: 'https://example.com/w/1#key', at: 1, steps: 2 }
  rememberShare('one', link)
  rememberShare('__proto__', link)
  forgetShare('one')
  forgetShare('never shared')
  expect([findShare('one'), findShare('__proto__')]).toEqual([undefined, link])
  expect(statSync(home('shares.json')).mode & 0o777).toBe(0o600)
})

test.each([
  ['shop|main|cw|1', true],
  ['a'.repeat(400), true],
  ['a'.repeat(401), false],
  ['', false],
  ['a\nb', false],
  [1, false],
])('accepts %j as a walk key: %s', (value, valid) => {
  expect(validWalkKey(value)).toBe(valid)
})
