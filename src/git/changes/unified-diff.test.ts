import { expect, test } from 'vitest'
import { parseUnifiedDiff } from './unified-diff.ts'

test('parses hunks by the first character of each line, and numbers the lines on both sides', () => {
  const text = [
    'text before the first file',
    'diff --git a/db/a b/x.sql b/db/a b/x.sql',
    'index 1..2 100644',
    '--- a/db/a b/x.sql',
    '+++ b/db/a b/x.sql',
    '@@ -3,4 +3,4 @@ create table t (',
    ' one',
    '--- a comment',
    '+++ counter',
    '\\ No newline at end of file',
    ' two\r',
    '@@ -20 +20,0 @@',
    '-gone',
    '',
  ]
  expect(parseUnifiedDiff(text.join('\n'))).toEqual([
    {
      path: 'db/a b/x.sql',
      oldPath: 'db/a b/x.sql',
      status: 'modified',
      added: 1,
      removed: 2,
      hunks: [
        {
          header: '@@ -3,4 +3,4 @@ create table t (',
          oldStart: 3,
          newStart: 3,
          lines: [
            { t: ' ', text: 'one', oldNo: 3, newNo: 3 },
            { t: '-', text: '-- a comment', oldNo: 4 },
            { t: '+', text: '++ counter', newNo: 4, unended: true },
            { t: ' ', text: 'two\r', oldNo: 5, newNo: 5 },
          ],
        },
        { header: '@@ -20 +20,0 @@', oldStart: 20, newStart: 20, lines: [{ t: '-', text: 'gone', oldNo: 20 }] },
      ],
    },
  ])
  expect(parseUnifiedDiff('no diff\n')).toEqual([])
})

test('only counts the lines that exceed the limit of a file or of all files', () => {
  const patch = (name: string, lines: string) =>
    `diff --git a/${name} b/${name}\n@@ -1,9 +1,9 @@\n${lines}@@ -50 +50 @@\n+end\n`
  const [long, wide, late] = parseUnifiedDiff(
    patch('long', '+x\n-y\n'.repeat(150_000)) + patch('wide', `+${'x'.repeat(17_000_000)}\n`) + patch('late', '+x\n'),
    { lines: 200_001, chars: 20_000_000 },
  )
  const shown = (file = long!) => [file.added, file.removed, file.cut, file.hunks.map(({ lines }) => lines.length)]
  expect([shown(), shown(wide), shown(late)]).toEqual([
    [150_001, 150_000, true, [200_000]],
    [2, 0, true, []],
    [2, 0, true, [1]],
  ])
})
