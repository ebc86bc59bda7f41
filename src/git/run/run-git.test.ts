import { chmodSync, existsSync, readFileSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { runGit, scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { parseUnifiedDiff } from '../changes/unified-diff.ts'
import { mainCheckout } from '../worktree/main-checkout.ts'
import { git, gitSync } from './run-git.ts'

const home = scratchHome()
const environment = { ...process.env }

afterEach(() => {
  process.env = { ...environment }
})

test('returns the output or reports a failure as its caller wants', async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  const good = ['rev-parse', '--abbrev-ref', 'HEAD']
  const bad = ['show', 'no such ref']
  const error = /^git show no such ref failed: fatal: .*no such ref/

  expect([gitSync(repo, good), await git(repo, good), await git(repo, good, { onFailure: 'empty' })]).toEqual(
    Array(3).fill('main\n'),
  )

  expect(() => gitSync(repo, bad)).toThrow(error)
  await expect(git(repo, bad)).rejects.toThrow(error)
  expect(gitSync(repo, bad, { onFailure: 'output' })).toBe('')
  expect(await git(repo, bad, { onFailure: 'empty' })).toBe('')
  expect(await git(repo, bad, { onFailure: 'no', output: 'bytes' })).toHaveLength(0)
  // Git didn't answer, so this isn't a no.
  await expect(git(join(repo, 'gone'), good, { onFailure: 'no' })).rejects.toThrow(
    /failed: the folder .*gone doesn't exist$/,
  )

  const cut = { output: 'bytes', maxOutput: 2, isCut: true } as const
  expect([gitSync(repo, good, cut).length, await git(repo, ['show', 'HEAD'], cut)]).toEqual([2, expect.any(Buffer)])
})

test('reads the same output whatever the user has configured', () => {
  const repo = scratchRepo({ 'ü.txt': 'a\n\nb\n' })
  runGit(repo, 'commit', '--quiet', '--allow-empty', '--message', 'Größer')
  writeFiles(repo, { 'ü.txt': 'a\n\nc\n' })
  const read = () => [
    gitSync(repo, ['diff', '--no-ext-diff']),
    gitSync(repo, ['grep', 'c']),
    gitSync(repo, ['ls-files']),
    gitSync(repo, ['log', '--format=%s']),
  ]
  const plain = read()
  expect(parseUnifiedDiff(plain[0]!)).toMatchObject([{ path: 'ü.txt', added: 1, removed: 1 }])
  const settings = {
    'color.ui': 'always',
    'color.diff': 'always',
    'color.grep': 'always',
    'core.quotePath': 'true',
    'diff.noprefix': 'true',
    'diff.mnemonicPrefix': 'true',
    'diff.suppressBlankEmpty': 'true',
    'grep.lineNumber': 'true',
    'grep.column': 'true',
    'i18n.logOutputEncoding': 'ISO-8859-1',
    'log.showSignature': 'true',
  }
  for (const [name, value] of Object.entries(settings)) runGit(home, 'config', '--global', name, value)
  expect(runGit(repo, 'diff')).not.toBe(plain[0])
  expect(read()).toEqual(plain)
})

test("never runs a program from a repository's configuration", async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n', 'tools/post-index-change': '#!/bin/sh\ntouch ran\n' })
  chmodSync(join(repo, 'tools/post-index-change'), 0o755)
  runGit(repo, 'config', 'core.hooksPath', 'tools')
  runGit(repo, 'config', 'core.fsmonitor', 'tools/post-index-change')
  // The file only gets a new time. Git updates that in its index, and then runs the hook.
  utimesSync(join(repo, 'a.txt'), 1000, 1000)
  await git(repo, ['diff', 'HEAD'])
  await git(repo, ['status'])
  expect(existsSync(join(repo, 'ran'))).toBe(false)
  runGit(repo, 'status')
  expect(existsSync(join(repo, 'ran'))).toBe(true)
})

test('runs in the given folder, even inside a hook of another repository', async () => {
  const repo = scratchRepo({ 'mine.txt': '' })
  const other = scratchRepo({ 'other.txt': '' })
  process.env.GIT_DIR = join(other, '.git')
  process.env.GIT_WORK_TREE = other
  process.env.GIT_INDEX_FILE = join(other, '.git', 'index')
  process.env.GIT_PREFIX = 'below/'
  process.env.GIT_CONFIG_PARAMETERS = `'core.worktree'='${other}'`
  expect(gitSync(repo, ['ls-files'])).toBe('mine.txt\n')
  expect(await git(repo, ['rev-parse', '--show-toplevel'], { onFailure: 'empty' })).toBe(`${repo}\n`)
  expect(mainCheckout(repo)).toBe(repo)
})

test("reads a status without taking a lock that an agent's git command may need", async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  const index = join(repo, '.git', 'index')
  const before = readFileSync(index)
  // The file only gets a new time, which git would normally update in its index.
  utimesSync(join(repo, 'a.txt'), 1000, 1000)
  await git(repo, ['status'])
  expect(readFileSync(index)).toEqual(before)
  runGit(repo, 'status')
  expect(readFileSync(index)).not.toEqual(before)
})
