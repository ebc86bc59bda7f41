import { expect, test } from 'vitest'
import type { AnalysisFile } from '../../../common/records/analysis.ts'
import type { DiffLine } from '../../../common/records/diff.ts'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { fileNote, noLinesNote } from './file-notes.ts'
import { changedEnds } from './line-ends.ts'

const file = (more: Partial<AnalysisFile>): AnalysisFile => {
  return { path: 'a.ts', status: 'modified', layer: 'service', added: 0, removed: 0, hunks: [], ...more }
}

test.each([
  [{}, 'No content changes'],
  [{ executable: true }, 'Now executable · no content changes'],
  [{ status: 'renamed', executable: false }, 'Renamed · no longer executable · no content changes'],
  [{ status: 'renamed', binary: true }, 'Renamed · binary file · not shown'],
  [{ status: 'added' }, 'Empty file'],
] satisfies [Partial<AnalysisFile>, string][])('explains why %o has no lines', (more, note) => {
  expect(noLinesNote(file(more))).toBe(note)
})

const diff = (text: string, unended: number[] = []) => {
  const { lines, ...rest } = hunk(1, 1, text)
  return {
    ...rest,
    lines: lines.map((line, at): DiffLine => ({ ...line, ...(unended.includes(at) && { unended: true }) })),
  }
}

test.each([
  [
    'a final line break',
    diff(' a\n-b\n+b', [1]),
    'Only the line break at the end of the file was added',
    { 1: 'No line break' },
  ],
  [
    'a missing line break',
    diff('-b\n+b', [1]),
    'Only the line break at the end of the file was removed',
    { 1: 'No line break' },
  ],
  [
    'new line endings',
    diff('-a\n-b\n+a\r\n+b\r'),
    'Only line endings changed, from LF to CRLF',
    { 0: 'LF', 1: 'LF', 2: 'CRLF', 3: 'CRLF' },
  ],
  [
    'an edit with new line endings',
    diff('-a\n-b\n+new\r\n+a\r\n+b\r'),
    'Line endings changed as well, from LF to CRLF',
    { 0: 'LF', 1: 'LF', 2: 'CRLF', 3: 'CRLF' },
  ],
  ['an edit beside a new line ending', diff('-a\r\n-b\n+a\n+c'), undefined, { 0: 'CRLF', 2: 'LF' }],
  ['an added line below a new line break', diff('-b\n+b\n+c', [0]), undefined, { 0: 'No line break' }],
  ['an edit of the last line', diff('-b\n+c', [0, 1]), undefined, {}],
])('describes %s', (_, hunk, note, labels) => {
  expect(fileNote(file({ hunks: [hunk] }))).toBe(note)
  expect(Object.fromEntries(changedEnds(hunk.lines))).toEqual(labels)
})
