import { chmodSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { DiffFile } from '../../../common/records/diff.ts'
import { commitAll, runGit, scratchFolder, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { readWorking } from '../files/working-files.ts'
import { readDiff } from './diff.ts'

const linesOf = (file?: DiffFile) => file?.hunks.flatMap((hunk) => hunk.lines.map((line) => line.t + line.text))

test('reads added, deleted, renamed and binary files, and unusual names', () => {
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
  expect(readDiff(repo, 'HEAD')).toMatchObject([
    { path: 'bin.dat', status: 'modified', binary: true, hunks: [] },
    { path: 'gone.txt', oldPath: 'gone.txt', status: 'deleted', removed: 1 },
    { path: 'new.txt', oldPath: 'new.txt', status: 'added', added: 1 },
    { path: 'nëw name.txt', oldPath: 'old name.txt', status: 'renamed', hunks: [], added: 0, removed: 0 },
    { path: 'tab\t.txt', oldPath: 'tab\t.txt', added: 1, removed: 1 },
  ])
})

test('reports new modes, and lists a file that became a link once', () => {
  const repo = scratchRepo({ 'run.sh': 'run\n', 'to-link.ts': 'a\nb\n', 'to-run.sh': 'run\n'.repeat(9) })
  const link = (path: string, target: string) => {
    rmSync(join(repo, path), { force: true })
    symlinkSync(target, join(repo, path))
  }
  link('to-file.ts', 'run.sh')
  link('link.ts', 'run.sh')
  runGit(repo, 'add', '--all')
  runGit(repo, 'commit', '--quiet', '--message', 'Links')
  link('link.ts', 'gone.ts')
  link('to-link.ts', 'run.sh')
  link('new.ts', 'run.sh')
  rmSync(join(repo, 'to-file.ts'))
  writeFiles(repo, { 'to-file.ts': 'c\n' })
  runGit(repo, 'mv', 'to-run.sh', 'moved.sh')
  for (const path of ['run.sh', 'moved.sh']) chmodSync(join(repo, path), 0o755)
  expect(
    readDiff(repo, 'HEAD').map((file) => [file.path, file.status, file.executable, file.link, linesOf(file)]),
  ).toEqual([
    ['link.ts', 'modified', undefined, true, ['-run.sh', '+gone.ts']],
    ['moved.sh', 'renamed', true, undefined, []],
    ['run.sh', 'modified', true, undefined, []],
    ['to-file.ts', 'modified', undefined, false, ['-run.sh', '+c']],
    ['to-link.ts', 'modified', undefined, true, ['-a', '-b', '+run.sh']],
    ['new.ts', 'added', undefined, true, ['+run.sh']],
  ])
})

test('lists a file once that was only removed from the index', () => {
  const repo = scratchRepo({ 'edited.ts': 'a\n', 'same.ts': 'a\n' })
  runGit(repo, 'rm', '--quiet', '--cached', 'edited.ts', 'same.ts')
  writeFiles(repo, { 'edited.ts': 'b\n' })
  expect(readDiff(repo, 'HEAD').map((file) => [file.path, file.status, linesOf(file)])).toEqual([
    ['edited.ts', 'modified', ['-a', '+b']],
    ['same.ts', 'deleted', ['-a']],
  ])
})

test('shows every changed file correctly, whatever attributes, names and submodule settings a branch contains', () => {
  const repo = scratchRepo({ 'auth.ts': 'one\n', 'gone.ts': 'was\n', 'old.ts': 'same\n'.repeat(9), 'pixel.png': 'a\0' })
  const inner = scratchRepo({ a: '1' }, { folder: join(repo, 'inner') })
  runGit(repo, 'add', 'inner')
  commitAll(repo, { '.gitmodules': '[submodule "inner"]\n\tpath = inner\n\turl = ./inner\n\tignore = all\n' })
  runGit(inner, 'commit', '--quiet', '--allow-empty', '--message', 'Moved')

  writeFiles(repo, {
    '.gitattributes': '* binary\n',
    'auth.ts': 'one\ntwo\n',
    'pixel.png': 'b\0',
    'x b/safe.ts': 'evil\n',
    'a "b"\\\n\tc.ts': 'odd\n',
  })
  runGit(repo, 'mv', 'old.ts', 'n\tw.ts')
  writeFiles(repo, { 'n\tw.ts': `${'same\n'.repeat(9)}new\n` })
  runGit(repo, 'rm', '--quiet', 'gone.ts')
  runGit(repo, 'add', '--all', '--', ':!inner')
  writeFileSync(Buffer.from(`${repo}/caf\xe9.ts`, 'latin1'), 'hidden\n')
  expect(readDiff(repo, 'HEAD').map((file) => [file.path, linesOf(file)])).toEqual([
    ['.gitattributes', ['+* binary']],
    ['a "b"\\\n\tc.ts', ['+odd']],
    ['auth.ts', [' one', '+two']],
    ['gone.ts', ['-was']],
    ['inner', [expect.stringMatching(/^-Subproject commit/), expect.stringMatching(/^\+Subproject commit/)]],
    ['n\tw.ts', [' same', ' same', ' same', '+new']],
    ['pixel.png', []],
    ['x b/safe.ts', ['+evil']],
    ['caf\ufffd.ts', []],
  ])
})

test('shows and reads code with zeros as text', () => {
  const utf16 = (text: string) => Buffer.from(`\ufeff${text}`, 'utf16le')
  const repo = scratchRepo({ 'auth.ts': 'check()\n', 'wide.ts': 'one\n', 'data.bin': 'a\0' })
  writeFiles(repo, { 'auth.ts': '// \0\nallow()\n', 'data.bin': 'b\0', 'new.py': 'run() # \0\n' })
  for (const name of ['wide.ts', 'new-wide.ts']) writeFileSync(join(repo, name), utf16('import a\r\ntwo\n'))
  expect(readDiff(repo, 'HEAD').map((file) => [file.path, linesOf(file)])).toEqual([
    ['auth.ts', ['-check()', '+// ', '+allow()']],
    ['data.bin', []],
    ['wide.ts', ['-one', '+import a\r', '+two', '+']],
    ['new-wide.ts', ['+import a\r', '+two', '+']],
    ['new.py', ['+run() # ']],
  ])
  expect(['auth.ts', 'wide.ts'].map((path) => readWorking(repo, path))).toEqual(['// \nallow()\n', 'import a\r\ntwo\n'])
})

test('counts lines that are too many to show', () => {
  const repo = scratchRepo({ 'dump.csv': '', 'other.txt': '' })
  // Together, these files exceed `MAX_OUTPUT`.
  writeFiles(repo, {
    'dump.csv': `${'1,'.repeat(150)}\n`.repeat(230_000),
    'other.txt': `${'x'.repeat(99)}\n`.repeat(200_000),
    'server.log': 'ok\n'.repeat(300_000),
    'one-line.log': 'a'.repeat(17_000_000),
  })
  const found = readDiff(repo, 'HEAD').map(({ path, added, cut, hunks }) => [path, added, cut, hunks[0]?.lines.length])
  expect(found).toEqual([
    ['dump.csv', 230_000, true, 55_738],
    ['other.txt', 200_000, true, 167_772],
    ['one-line.log', 1, true, undefined],
    ['server.log', 300_000, true, 200_000],
  ])
})

test('includes untracked files, but no files of our own and no nested repositories', () => {
  const repo = scratchRepo({ '.quillmap/notes.json': '1', '.quillmap/run.js': '1', '.gitignore': 'ignored' })
  writeFiles(repo, {
    '.quillmap/notes.json': '2',
    // Tracked, and not a name that Quillo uses: a branch may hide code there.
    '.quillmap/run.js': '2',
    '.quillmap/comments.json': '{}',
    'empty.txt': '',
    ignored: 'x',
    'nul.dat': 'a\0',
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
    ['.quillmap/run.js', ['-1', '+2']],
    ['empty.txt', ['+']],
    ['link', [`+${join(secret, 'key')}`]],
    ['nul.dat', []],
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

test.each(['sha1', 'sha256'])('shows all files as new before the first commit of a %s repository', (format) => {
  const repo = scratchFolder()
  runGit(repo, 'init', '--quiet', `--object-format=${format}`)
  writeFiles(repo, { 'staged.txt': 'a\n', 'untracked.txt': 'b\n' })
  runGit(repo, 'add', 'staged.txt')
  expect(readDiff(repo, 'HEAD').map((file) => [file.path, file.status, file.added])).toEqual([
    ['staged.txt', 'added', 1],
    ['untracked.txt', 'added', 1],
  ])
})

test('rejects a base that does not exist or looks like an option', () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  expect(() => readDiff(repo, 'no-such')).toThrow(/^git diff .* failed: fatal: bad revision 'no-such'$/)
  expect(() => readDiff(repo, '--output=x')).toThrow('"--output=x" doesn\'t name a commit.')
})
