import { expect, test } from 'vitest'
import { type Edit, filesEditedSince, fingerprintOf, workKeyOf } from './edits.ts'

const edit = (path: string, editedAt = 0, code = ' M', changedAt = editedAt): Edit => ({
  path,
  code,
  editedAt,
  changedAt,
})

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

test('the fingerprint changes when a file is edited again or added to git, or a new one is renamed', () => {
  // Renaming a file or adding it keeps its modification time. Some programs restore it after an edit.
  const edits = [
    edit('a.ts', 5, '??'),
    edit('a.ts', 6, '??'),
    edit('a.ts', 5, '??', 6),
    edit('a.ts', 5, 'A '),
    edit('b.ts', 5, '??'),
  ]
  expect(new Set(edits.map((file) => fingerprintOf('h', 'b', [file]))).size).toBe(edits.length)
})
