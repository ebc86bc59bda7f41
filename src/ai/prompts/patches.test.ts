import { expect, test } from 'vitest'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { HIDDEN, HIDDEN_FILE } from '../../base/secrets.ts'
import { fairShare, numberedPatches } from './numbered-patches.ts'
import { markedPatches, patchOf, rawPatch } from './patches.ts'

const TOKEN = `ghp_${'a1B2c3D4e5F6g7H8'.repeat(2)}`
const lines = (count: number, length: number) =>
  hunk(
    0,
    1,
    Array(count)
      .fill(`+${'a'.repeat(length)}`)
      .join('\n'),
  )

test('shows a diff without its secrets, cut after they are hidden', () => {
  const hunks = [hunk(1, 1, ` a\n-b\n+t('${TOKEN}')`)]
  const header = '@@ -1,2 +1,2 @@'
  expect(patchOf(hunks, 'a.ts')).toBe(`${header}\n a\n-b\n+t('${HIDDEN}')`)
  expect(patchOf(hunks, 'a.ts', header.length + 15)).toBe(
    `${header}\n a\n-b\n+t('${HIDDEN}`.slice(0, header.length + 15),
  )
  expect(rawPatch(hunks, 'a.ts')).toContain(TOKEN)
  expect([patchOf([], '.env'), rawPatch(hunks, '.env')]).toEqual([HIDDEN_FILE, HIDDEN_FILE])
  expect(patchOf([lines(900, 9)], 'a.ts')).toHaveLength(6000)
})

test('marks every area, and shows as much of each as there is room for', () => {
  const hunksOf = new Map([
    ['a.ts', [lines(1, 10), lines(1, 4000)]],
    ['.env', [lines(1, 10)]],
    ['b.ts', [lines(1, 10)]],
  ])
  const { text, raw, areas } = markedPatches([...hunksOf.keys()], hunksOf, 3000)
  expect(areas.map(({ file, hunk }) => `${file} ${hunk}`)).toEqual(['a.ts 0', 'a.ts 1', '.env 0', 'b.ts 0'])
  expect(text.match(/### .*|\[H\d\]|\(.*\)/g)).toEqual([
    '### a.ts',
    '[H0]',
    '[H1]',
    '### .env',
    '[H2]',
    '(too long to include)',
    '### b.ts',
    '[H3]',
    '(too long to include)',
  ])
  expect([text, text.length < 3200]).toEqual([raw, true])
})

test('numbers the lines that a model may cite, and notes which of them it saw', () => {
  const change = hunk(9, 9, ` a\n-  b\n+  t('${TOKEN}')\n d`)
  const hunksOf = new Map([
    ['a.ts', [{ ...change, header: `${change.header} function a` }]],
    ['.env', [change, change]],
  ])
  const { text, sent } = numberedPatches(['a.ts', '.env'], hunksOf)
  expect(text).toBe(
    `### a.ts
[H0] @@ -9,3 +9,3 @@
     9 | a
- (10)|   b
+   10 |   t('${HIDDEN}')
    11 | d

### .env
[H1] [H2]
${HIDDEN_FILE}`.replace(/^ {5}9/m, '     9'),
  )
  expect([...sent]).toEqual([
    ['a.ts:9', 'a'],
    ['a.ts:(10)', 'b'],
    ['a.ts:10', `t('${TOKEN}')`],
    ['a.ts:11', 'd'],
  ])
})

test('gives short areas all the room they need, and long ones the rest', () => {
  expect(fairShare([10_000, 100, 200], 5000)).toBe(4700)
  expect(fairShare([100, 200], 5000)).toBe(Number.POSITIVE_INFINITY)
  const hunksOf = new Map([['a.ts', Array(4).fill(lines(10, 90))]])
  const { text, sent } = numberedPatches(['a.ts'], hunksOf, 2000)
  expect(text.match(/\(.*\)/g)).toEqual(['(lines 1-10 left out)', '(too long to include)'])
  expect(sent.size).toBe(10)
})
