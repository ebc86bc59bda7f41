import { expect, test } from 'vitest'
import { matchChanged, parseRef, refLabel, scanRefs } from './refs.ts'

const found = (text: string) =>
  scanRefs(text).map(({ at, length, ref }) => [text.slice(at, at + length), refLabel(ref)])

test.each([
  ['See src/app.py:42.', [['src/app.py:42', 'app.py:42']]],
  [
    'src/app.py:10–20, src/b.go#L10-L20',
    [
      ['src/app.py:10–20', 'app.py:10–20'],
      ['src/b.go#L10-L20', 'b.go:10–20'],
    ],
  ],
  ['(~/a+b/app.py:12:5)', [['~/a+b/app.py:12:5', 'app.py:12']]],
  [
    'app.py:483 and :502',
    [
      ['app.py:483', 'app.py:483'],
      [':502', 'app.py:502'],
    ],
  ],
  [
    'app.py:10, :20-25 or :3.5',
    [
      ['app.py:10', 'app.py:10'],
      [':20-25', 'app.py:20–25'],
    ],
  ],
  [
    '【F:src/app.py†L3-L9】 and 【F:b.ts】',
    [
      ['【F:src/app.py†L3-L9】', 'app.py:3–9'],
      ['【F:b.ts】', 'b.ts'],
    ],
  ],
  ['.env.local:3', [['.env.local:3', '.env.local:3']]],
  [
    'app.py:20-10, b.py:0',
    [
      ['app.py:20-10', 'app.py:20'],
      ['b.py:0', 'b.py'],
    ],
  ],
  ['src/app.py, process.env:3, card.balance:2, app.py:42x, http://localhost:3000/a.ts:3', []],
])('finds the references in %j', (text, places) => {
  expect(found(text)).toEqual(places)
})

test.each([
  ['src/app.py', { path: 'src/app.py' }],
  [' file:///work/a.ts:3-5 ', { path: '/work/a.ts', line: 3, end: 5 }],
  ['app/(shop)/[id]/page.tsx#L4', { path: 'app/(shop)/[id]/page.tsx', line: 4 }],
  ['order.total', undefined],
  ['see app.py', undefined],
])('parses the code %j as a reference, or rejects it', (code, ref) => {
  expect(parseRef(code, true)).toEqual(ref)
})

test('resolves a written path to a file of the change if only one matches', () => {
  const files = new Set(['src/a/util.py', 'lib/util.py', 'src/one.py'])
  const meant = (path: string, root = '/work/shop') => matchChanged(path, files, root)
  const same = ['a/util.py', './src/a/util.py', '../src/a/util.py', '/work/shop/src/a/util.py', '/other/src/a/util.py']
  expect(same.map((path) => meant(path))).toEqual(same.map(() => 'src/a/util.py'))
  expect(['util.py', 'one.py', 'ne.py', '/other/util.py'].map((path) => meant(path))).toEqual([
    undefined,
    'src/one.py',
    undefined,
    undefined,
  ])
  // Saved pages don't contain the worktree's path.
  expect(meant('/elsewhere/src/one.py', '')).toBe('src/one.py')
})
