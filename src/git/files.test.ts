import { realpathSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runGit, scratchFolder, scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { listBaseFiles, listWorkingFiles, readWorking, readWorkingStart, workingFile } from './files.ts'
import { countAtBase, grepArgs, patternArgs } from './grep.ts'

test('reads files of the worktree, and nothing that really lies outside', () => {
  const outside = scratchFolder()
  const repo = scratchRepo({ 'sub/ü.txt': 'text' }, { folder: join(outside, 'repo') })
  writeFiles(outside, { 'secret.txt': 'secret', 'repo-2/secret.txt': 'secret' })
  symlinkSync(outside, join(repo, 'out'))
  symlinkSync('sub/ü.txt', join(repo, 'inside'))
  writeFiles(repo, { 'c:x.txt': 'text' })
  expect(['sub/ü.txt', 'inside', 'c:x.txt'].map((path) => readWorking(repo, path))).toEqual(['text', 'text', 'text'])
  const refused = [
    'out/secret.txt',
    '../secret.txt',
    '../repo-2/secret.txt',
    join(outside, 'secret.txt'),
    'sub',
    'gone',
  ]
  expect(refused.map((path) => readWorking(repo, path))).toEqual(refused.map(() => ''))

  expect(workingFile(repo, 'inside')).toBe(realpathSync(join(repo, 'sub/ü.txt')))
  expect(['inside', 'out/secret.txt', 'gone'].map((path) => readWorkingStart(repo, path, 3))).toEqual(['tex', '', ''])
  // The last character has more bytes than are left for it.
  writeFiles(repo, { 'long.txt': 'aü'.repeat(100) })
  expect(readWorkingStart(repo, 'long.txt', 5)).toBe('aüa')
})

test('lists the files of a commit and of the worktree under their own names', () => {
  const repo = scratchRepo({ 'ü b.txt': '', 'tab\t.txt': '', '.gitignore': 'ignored\n' })
  const first = ['.gitignore', 'tab\t.txt', 'ü b.txt']
  writeFiles(repo, { 'new.txt': '', ignored: '' })
  scratchRepo({ 'inner.txt': '' }, { folder: join(repo, 'nested') })
  expect(listBaseFiles(repo, 'main')).toEqual(first)
  expect(listWorkingFiles(repo).sort()).toEqual(['.gitignore', 'new.txt', 'tab\t.txt', 'ü b.txt'])

  // What was read stays with the commit, not with the branch.
  runGit(repo, 'add', 'new.txt')
  runGit(repo, 'commit', '--quiet', '--message', 'new')
  expect(listBaseFiles(repo, 'main')).toContain('new.txt')
  expect(listBaseFiles(repo, 'main~1')).toEqual(first)
  expect(listBaseFiles(repo, 'no-such')).toEqual([])
  expect(() => listWorkingFiles(scratchFolder())).toThrow(/not a git repository/)
})

test('counts matching lines in source files at the base, most first', () => {
  const repo = scratchRepo({
    'a:1.ts': 'send(1)\n',
    'ü b.py': 'send(1)\nsend(2)\n resend(3)\n',
    'notes.md': 'send(1)\n',
  })
  writeFiles(repo, { 'a:1.ts': '' })
  const files = [
    { path: 'ü b.py', count: 2 },
    { path: 'a:1.ts', count: 1 },
  ]
  expect(countAtBase(repo, 'HEAD', '\\bsend\\(\\d')).toEqual({ total: 3, files })
  expect(countAtBase(repo, 'HEAD', 'send', ['*.md'])).toEqual({ total: 1, files: [{ path: 'notes.md', count: 1 }] })
  for (const [base, pattern] of [
    ['HEAD', 'nowhere'],
    ['HEAD', '(('],
    ['no-such', 'send'],
    ['--all', 'send'],
  ] as const) {
    expect(countAtBase(repo, base, pattern)).toEqual({ total: 0, files: [] })
  }
})

test('a pattern never becomes an option, and is put plainly for a git without Perl-style patterns', () => {
  const repo = scratchRepo({ 'a.ts': '-Otrue\n' })
  expect(grepArgs(repo, '-Otrue')).toEqual(['-P', '-e', '-Otrue'])
  expect(countAtBase(repo, 'HEAD', '-Otrue').total).toBe(1)
  expect(patternArgs('\\buse\\w+\\s\\d', false)).toEqual(['-E', '-e', 'use[A-Za-z0-9_]+[[:space:]][0-9]'])
})
