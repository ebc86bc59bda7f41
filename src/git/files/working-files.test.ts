import { mkdirSync, realpathSync, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { runGit, scratchFolder, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { listBaseFiles } from './tree.ts'
import { listWorkingFiles, readWorking, readWorkingStart, workingFile } from './working-files.ts'

test('reads files of the worktree, and nothing outside of it', () => {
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
  // The fifth byte is only the first half of a character.
  writeFiles(repo, { 'long.txt': 'aü'.repeat(100) })
  expect(readWorkingStart(repo, 'long.txt', 5)).toBe('aüa')
})

test('caches a text for its own worktree, until the file changes', async () => {
  const folder = scratchFolder()
  const [repo, other] = [join(folder, 'repo'), join(folder, 'other')]
  const write = (text: string) => {
    writeFiles(repo, { 'a.txt': text })
    utimesSync(join(repo, 'a.txt'), 1000, 1000)
  }
  for (const text of ['one', 'two']) {
    write(text)
    // Recently written files aren't cached yet.
    await wait(150)
    expect([0, 1].map(() => readWorking(repo, 'a.txt'))).toEqual([text, text])
  }
  mkdirSync(other)
  expect([readWorking(other, '../repo/a.txt'), readWorking(repo, 'a.txt', 2)]).toEqual(['', ''])
})

test('lists the files of a commit and of the worktree with unquoted names', () => {
  const repo = scratchRepo({ 'ü b.txt': '', 'tab\t.txt': '', '.gitignore': 'ignored\n' })
  const first = ['.gitignore', 'tab\t.txt', 'ü b.txt']
  writeFiles(repo, { 'new.txt': '', ignored: '' })
  scratchRepo({ 'inner.txt': '' }, { folder: join(repo, 'nested') })
  expect(listBaseFiles(repo, 'main')).toEqual(first)
  expect(listWorkingFiles(repo).sort()).toEqual(['.gitignore', 'new.txt', 'tab\t.txt', 'ü b.txt'])

  // The list is cached for the commit, not for the branch.
  runGit(repo, 'add', 'new.txt')
  runGit(repo, 'commit', '--quiet', '--message', 'new')
  expect(listBaseFiles(repo, 'main')).toContain('new.txt')
  expect(listBaseFiles(repo, 'main~1')).toEqual(first)
  expect(listBaseFiles(repo, 'no-such')).toEqual([])
  expect(() => listWorkingFiles(scratchFolder())).toThrow(/not a git repository/)
})
