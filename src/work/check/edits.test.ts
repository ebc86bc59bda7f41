import { expect, test } from 'vitest'
import { type Edit, filesEditedSince, fingerprintOf, isEditedSince, workKeyOf } from './edits.ts'

const edit = (path: string, editedAt = 0, code = ' M'): Edit => ({ path, code, editedAt })

test('keeps the format of stored work keys', () => {
  const edits = [edit('a b.ts', 1.5), { ...edit('new.ts', 2, 'R '), oldPath: 'old.ts' }, edit('.quillmap/x', 3, '??')]
  // SHA-1 of "abc| M a b.ts\nR  old.ts -> new.ts|1.5,2", cut to 12 digits.
  expect(workKeyOf('abc', edits)).toBe('c9d777c00c85')
})

test('lists files that were edited or have other line counts since the last analysis started', () => {
  const before = new Map([
    ['same.ts', '1\t0\tsame.ts'],
    ['undone.ts', '1\t0\tundone.ts'],
    ['more.ts', '1\t0\tmore.ts'],
  ])
  const now = new Map([
    ['same.ts', '1\t0\tsame.ts'],
    ['more.ts', '2\t0\tmore.ts'],
    ['.quillmap/notes.json', '1\t0\t.quillmap/notes.json'],
  ])
  // Only the second one is tracked, so a branch could hide code in it.
  const inOurFolder = [edit('.quillmap/assets/a.png', 11, '??'), edit('.quillmap/run.js', 11)]
  const edits = [edit('same.ts', 5), edit('again.ts', 11), edit('gone.ts', 0), ...inOurFolder]
  expect(filesEditedSince({ stat: before, at: 10 }, now, edits)).toEqual([
    '.quillmap/run.js',
    'again.ts',
    'more.ts',
    'undone.ts',
  ])
})

test('the fingerprint changes when a file is edited again or a new one is renamed', () => {
  // Neither edit changes the line counts, and renaming keeps the modification time.
  const marks = [edit('a.ts', 5), edit('a.ts', 6), edit('b.ts', 5)].map((file) =>
    fingerprintOf('h', 'b', new Map(), [file]),
  )
  expect(new Set(marks).size).toBe(3)
})

test.each([
  ['the same files', ['a', 5], ['b', 5], false],
  ['one edited again', ['a', 5], ['b', 6], true],
  ['another one', ['a', 5], ['b', 5], ['c', 1], true],
  ['no files, which only the line counts can confirm', false],
])('detects edits before the lines are counted: %s', (_, ...files) => {
  const isEdited = files.pop()
  const edits = (files as [string, number][]).map(([path, at]) => edit(path, at))
  const before = fingerprintOf('h', 'b', new Map([['x', '1\t0\tx']]), [edit('a', 5), edit('b', 5)])
  expect(isEditedSince(before, edits)).toBe(isEdited)
})
