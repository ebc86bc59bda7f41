import { expect, test } from 'vitest'
import { cleanUsage } from './clean-usage.ts'

const risk = { level: 'must', kind: 'money', action: 'fixed' }

test.each([
  ['risk', { ...risk, file: 'src/pay.ts' }, risk],
  ['risk', { ...risk, level: 'Must', kind: ['money'] }, { action: 'fixed' }],
  ['change analyzed', { files: 0 }, { files: 0 }],
  ['change analyzed', { files: 10_000_000 }, { files: 10_000_000 }],
  ['change analyzed', { files: 10_000_001 }, {}],
  ['change analyzed', { files: 2.5 }, {}],
  ['change analyzed', { files: '2' }, {}],
  ['app updated', { from: '1.2.3-beta.1' }, { from: '1.2.3-beta.1' }],
  ['app updated', { from: '1.2.3-Beta.1' }, {}],
  ['app updated', { from: '1.2' }, {}],
  ['signed out', null, {}],
  ['app opened', [['surface', 'desktop']], {}],
  ['constructor', {}, null],
])('accepts only listed words, counts and versions: %s %o', (event, properties, clean) => {
  expect(cleanUsage(event, properties, 'engine')).toEqual(clean)
})

test('accepts only those events from the page that the page may send', () => {
  expect(cleanUsage('signed in', { method: 'code' }, 'page')).toBe(null)
  expect(cleanUsage('app opened', { surface: 'browser' }, 'page')).toEqual({ surface: 'browser' })
})
