import { expect, test } from 'vitest'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { rangeToExplain } from './file-why.ts'

const edit = (line: number, news = 1) => hunk(line, line, ` before\n-old${'\n+new'.repeat(news)}\n after`)

test.each([
  ['everything that the diff shows', [edit(10), edit(100)], { from: 10, to: 102 }],
  [
    'the part with the most new lines if the diff is too long',
    [edit(1), edit(600, 3), edit(900)],
    { from: 600, to: 902 },
  ],
  ['the first lines of a long new file', [edit(1, 900)], { from: 1, to: 401 }],
  ['nothing of a deleted file', [hunk(1, 0, '-old')], undefined],
])('explains %s', (_, hunks, range) => {
  expect(rangeToExplain(hunks)).toEqual(range)
})
