import { expect, test } from 'vitest'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { movedLines } from './moved-lines.ts'

test.each<[what: string, before: ReturnType<typeof hunk>[], after: ReturnType<typeof hunk>[], lines: string]>([
  ['nothing', [hunk(3, 3, ' a\n+b\n c')], [hunk(3, 3, ' a\n+b\n c')], '1:1 3:3 4:4 5:5 9:9'],
  [
    'lines added above',
    [hunk(9, 9, ' a\n+b\n c')],
    [hunk(2, 2, '+x\n+y'), hunk(9, 11, ' a\n+b\n c')],
    '1:1 8:10 9:11 10:12 20:22',
  ],
  [
    'lines added in the same place',
    [hunk(0, 1, '+a\n+}\n+b\n+}')],
    [hunk(0, 1, '+a\n+}\n+x\n+}\n+b\n+}')],
    '1:1 2:2 3:5 4:6',
  ],
  [
    'two places edited at once, with the same brackets between',
    [hunk(0, 1, '+a\n+}\n+b\n+}\n+c\n+}')],
    [hunk(0, 1, '+x\n+}\n+a\n+}\n+b\n+}\n+y\n+c\n+}')],
    '1:3 2:4 3:5 4:6 5:8 6:9',
  ],
  ['a line rewritten', [hunk(0, 1, '+a\n+b\n+c')], [hunk(0, 1, '+a\n+x\n+c')], '1:1 2:undefined 3:3'],
  ['a line moved', [hunk(0, 1, '+a\n+b\n+c')], [hunk(0, 1, '+b\n+c\n+a')], '1:3 2:1 3:2'],
  ['an unchanged line deleted', [], [hunk(4, 4, ' a\n-b\n c')], '4:4 5:undefined 6:5 7:6'],
  ['another base', [hunk(4, 4, ' a\n+b\n c')], [hunk(5, 5, ' z\n+a\n+b\n c')], '3:3 4:6 5:7 6:8 9:11'],
  ['a reverted change', [hunk(4, 4, ' a\n-b\n+x\n+y\n c')], [], '4:4 5:undefined 7:6 9:8'],
])('follows lines after an edit: %s', (_, before, after, lines) => {
  const moved = movedLines(before, after)
  const seen = lines.split(' ').map((pair) => Number(pair.split(':')[0]))
  expect(seen.map((line) => `${line}:${moved(line)}`).join(' ')).toBe(lines)
})
