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
  ['what was put in', '-f(a)\n+f(a, b)', ['', ', b']],
  ['pairs in their order', '-a = 1\n-b = 1\n+a = 2\n+b = 3\n+c', ['1', '1', '2', '3']],
  ['no line that was written anew', '-return first\n+throw new Error()', []],
  ['nothing when other lines stand between', '-a = 1\n b\n+a = 2', []],
  ['whole symbols', "-x = '😀'\n+x = '😁'", ['😀', '😁']],
])('marks %s', (_, text, parts) => {
  expect(marked(text)).toEqual(parts)
})
