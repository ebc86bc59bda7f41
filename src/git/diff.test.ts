import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { DiffFile } from '../../common/records/diff.ts'
import { runGit, scratchFolder, scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { parseUnifiedDiff, readDiff } from './diff.ts'

const linesOf = (file?: DiffFile) => file?.hunks.flatMap((hunk) => hunk.lines.map((line) => line.t + line.text))

test('reads hunks by the first character of each line and counts on both sides', () => {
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
      path: 'x.sql',
      oldPath: 'db/a b/x.sql b/db/a',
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
            { t: '+', text: '++ counter', newNo: 4 },
            { t: ' ', text: 'two\r', oldNo: 5, newNo: 5 },
          ],
        },
        { header: '@@ -20 +20,0 @@', oldStart: 20, newStart: 20, lines: [{ t: '-', text: 'gone', oldNo: 20 }] },
      ],
    },
  ])
  expect(parseUnifiedDiff('no diff\n')).toEqual([])
})

test('reads added, deleted, renamed, binary and oddly named files as git prints them', () => {
  const repo = scratchRepo({
    'gone.txt': 'gone\n',
    'old name.txt': 'same\n'.repeat(9),
    'bin.dat': 'a\0',
    'tab\t.txt': 'a\n',
  })
  runGit(repo, 'rm', '--quiet', 'gone.txt')
  runGit(repo, 'mv', 'old name.txt', 'nëw name.txt')
  writeFiles(repo, { 'new.txt': 'new\n', 'bin.dat': 'b\0', 'tab\t.txt': 'b\n' })
  runGit(repo, 'add', '--all')
  const quoted = 'diff --git "a/tab\\t.txt" "b/tab\\t.txt"'
  expect(readDiff(repo, 'HEAD')).toMatchObject([
    { path: 'bin.dat', status: 'modified', binary: true, hunks: [] },
    { path: 'gone.txt', oldPath: 'gone.txt', status: 'deleted', removed: 1 },
    { path: 'new.txt', oldPath: 'new.txt', status: 'added', added: 1 },
    { path: 'nëw name.txt', oldPath: 'old name.txt', status: 'renamed', hunks: [], added: 0, removed: 0 },
    { path: quoted, oldPath: null, added: 1, removed: 1 },
  ])
})

test('untracked text files belong to the change; own, binary and giant files and nested repositories do not', () => {
  const repo = scratchRepo({ '.quillmap/notes.json': '1', '.gitignore': 'ignored' })
  writeFiles(repo, {
    '.quillmap/notes.json': '2',
    '.quillmap/comments.json': '{}',
    'empty.txt': '',
    ignored: 'x',
    'nul.dat': 'a\0',
    'server.log': 'a'.repeat(64 * 1024 * 1024 + 1),
    'ü "x".txt': 'one\ntwo\n',
    'unended.txt': 'one\n\ntwo',
  })
  scratchRepo({ 'inner.txt': 'x' }, { folder: join(repo, 'nested') })
  const secret = scratchFolder()
  writeFiles(secret, { key: 'secret' })
  symlinkSync(join(secret, 'key'), join(repo, 'link'))
  mkdirSync(join(repo, 'folder'))

  const files = readDiff(repo, 'HEAD')
  expect(files.map((file) => [file.path, linesOf(file)])).toEqual([
    ['empty.txt', ['+']],
    ['link', [`+${join(secret, 'key')}`]],
    ['unended.txt', ['+one', '+', '+two']],
    ['ü "x".txt', ['+one', '+two']],
  ])
  expect(files.at(-1)).toEqual({
    path: 'ü "x".txt',
    oldPath: null,
    status: 'added',
    added: 2,
    removed: 0,
    untracked: true,
    hunks: [
      {
        header: '@@ -0,0 +1,2 @@',
        oldStart: 0,
        newStart: 1,
        lines: [
          { t: '+', text: 'one', newNo: 1 },
          { t: '+', text: 'two', newNo: 2 },
        ],
      },
    ],
  })
})

test.each(['sha1', 'sha256'])('before the first commit of a %s repository, everything is new', (format) => {
  const repo = scratchFolder()
  runGit(repo, 'init', '--quiet', `--object-format=${format}`)
  writeFiles(repo, { 'staged.txt': 'a\n', 'untracked.txt': 'b\n' })
  runGit(repo, 'add', 'staged.txt')
  expect(readDiff(repo, 'HEAD').map((file) => [file.path, file.status, file.added])).toEqual([
    ['staged.txt', 'added', 1],
    ['untracked.txt', 'added', 1],
  ])
})

test('a base that names nothing, or is an option, is refused', () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  expect(() => readDiff(repo, 'no-such')).toThrow(/^git diff .* failed: fatal: bad revision 'no-such'$/)
  expect(() => readDiff(repo, '--output=x')).toThrow('"--output=x" doesn\'t name a commit.')
})
