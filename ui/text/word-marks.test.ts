import { expect, test } from 'vitest'
import { hunk } from '../../test/support/page/sample-change.ts'
import { changedRanges } from './word-marks.ts'

/** Returns the marked part of each line that has one. */
function marked(text: string): string[] {
  const { lines } = hunk(1, 1, text)
  return [...changedRanges(lines)].sort(([a], [b]) => a - b).map(([at, range]) => lines[at]!.text.slice(...range))
}

test.each([
  ['one digit', '-total = 100\n+total = 200', ['1', '2']],
  ['inserted text', '-f(a)\n+f(a, b)', ['', ', b']],
  ['corresponding lines in order', '-a = 1\n-b = 1\n+a = 2\n+b = 3\n+c', ['1', '1', '2', '3']],
  ['a word before a new line ending', '-total = 100;\n+total = 200;\r', ['1', '2']],
  ['nothing in a rewritten line', '-return first\n+throw new Error()', []],
  ['nothing if other lines are in between', '-a = 1\n b\n+a = 2', []],
  ['whole characters', "-x = '😀'\n+x = '😁'", ['😀', '😁']],
])('marks %s', (_, text, parts) => {
  expect(marked(text)).toEqual(parts)
})
