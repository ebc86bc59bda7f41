import { expect, test } from 'vitest'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { HIDDEN, HIDDEN_FILE } from '../../base/secrets.ts'
import { fairShare } from './fair-share.ts'
import { numberedPatches } from './numbered-patches.ts'
import { hunksOf, markedPatches, patchOf, rawPatch } from './patches.ts'

const TOKEN = `ghp_${'a1B2c3D4e5F6g7H8'.repeat(2)}`
const lines = (count: number, length: number) =>
  hunk(
    0,
    1,
    Array(count)
      .fill(`+${'a'.repeat(length)}`)
      .join('\n'),
  )

test('hides secrets in a diff, and only then cuts it', () => {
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

test('marks every area, and gives long ones the space that the others leave', () => {
  const files = new Map([
    ['a.ts', [lines(1, 10), lines(50, 80)]],
    ['.env', [lines(1, 10)]],
    ['b.ts', [lines(1, 10)]],
  ])
  const marksIn = (text: string) => text.match(/### .*|\[H\d\]|^\(.*\)/gm)
  const { text, raw, areas } = markedPatches([...files.keys()], files, 3000)
  expect(areas.map(({ file, hunk }) => `${file} ${hunk}`)).toEqual(['a.ts 0', 'a.ts 1', '.env 0', 'b.ts 0'])
  expect(marksIn(text)).toEqual([
    '### a.ts',
    '[H0]',
    '[H1]',
    '(the rest of this area is left out)',
    ...['### .env', '[H2]', HIDDEN_FILE],
    ...['### b.ts', '[H3]'],
  ])
  expect([text, text.length > 2900, text.length < 3200]).toEqual([raw, true, true])
  expect(markedPatches([...files.keys()], files).text).toContain(`${'a'.repeat(80)}\n\n### .env`)

  const long = new Map([['a.ts', Array(3).fill(lines(50, 80))]])
  expect(marksIn(markedPatches(['a.ts'], long, 2000).text)?.at(-1)).toBe('(too long to include)')
})

test('hides a renamed file that contained secrets under its old name', () => {
  const hunks = [{ ...hunk(1, 1, ' a\n+b'), header: '@@ -1 +1,2 @@ PORT=1' }]
  const renamed = { path: 'settings.txt', oldPath: 'api/.env', hunks }
  expect(patchOf(hunksOf([renamed]).get('settings.txt')!, 'settings.txt')).toBe(`@@ -1 +1,2 @@ ${HIDDEN_FILE}`)
  expect(hunksOf([{ ...renamed, oldPath: 'old.txt' }]).get('settings.txt')).toBe(hunks)
})

test('numbers the lines that a model may cite, and returns which of them it saw', () => {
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

test('includes short areas in full, and cuts long ones', () => {
  expect(fairShare([10_000, 100, 200], 5000)).toBe(4700)
  expect(fairShare([100, 200], 5000)).toBe(Number.POSITIVE_INFINITY)
  const hunksOf = new Map([['a.ts', Array(4).fill(lines(10, 90))]])
  const { text, sent } = numberedPatches(['a.ts'], hunksOf, 2000)
  expect(text.match(/\(.*\)/g)).toEqual(['(lines 1-10 left out)', '(too long to include)'])
  expect(sent.size).toBe(10)
})
