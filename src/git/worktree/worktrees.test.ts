import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { attempt } from '../../../common/attempt.ts'
import { runGit, scratchFolder, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { parseStatus, readStatus } from '../changes/status.ts'
import { mainCheckout, mainCheckoutOf } from './main-checkout.ts'
import { repoRoot } from './repo-root.ts'
import { addWorktree, listWorktrees, parseWorktrees } from './worktrees.ts'

test('the worktrees of a bare repository are listed without it', () => {
  const text =
    'worktree /r.git\nbare\n\nworktree /w 1\nHEAD abc\nbranch refs/heads/fix/x\nlocked why\n\nworktree /w2\nHEAD def\ndetached\n\n'
  expect(parseWorktrees(text)).toEqual([
    { path: '/w 1', head: 'abc', branch: 'fix/x' },
    { path: '/w2', head: 'def', detached: true },
  ])
  expect(parseWorktrees('')).toEqual([])
})

test('a worktree inside a checkout is listed, finds its main checkout, and is one entry in the status around it', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const inner = join(repo, '.agents', 'inner one')
  runGit(repo, 'worktree', 'add', '--quiet', '-b', 'inner', inner)
  writeFiles(inner, { 'sub/b.txt': 'b' })

  expect((await listWorktrees(inner)).map(({ path, branch }) => [path, branch])).toEqual([
    [repo, 'main'],
    [inner, 'inner'],
  ])
  expect(repoRoot(join(inner, 'sub'))).toBe(inner)
  expect(mainCheckout(join(inner, 'sub'))).toBe(repo)
  expect(mainCheckout(repo)).toBe(repo)
  expect(await readStatus(repo)).toEqual([{ path: '.agents/inner one/', code: '??' }])
  expect(await readStatus(inner)).toEqual([{ path: 'sub/b.txt', code: '??' }])
})

test('a checkout whose git folder lies elsewhere is still the one that is found and listed', async () => {
  const library = scratchRepo({ 'a.txt': 'a' })
  const around = scratchRepo({})
  runGit(around, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library, 'library')
  const submodule = join(around, 'library')
  expect(mainCheckout(submodule)).toBe(submodule)
  expect(await listWorktrees(submodule)).toMatchObject([{ path: submodule, branch: 'main' }])

  const folder = scratchFolder()
  const task = join(folder, 'task')
  runGit(folder, 'clone', '--quiet', '--bare', library, '.git')
  runGit(folder, 'worktree', 'add', '--quiet', '-b', 'task', task)
  expect(mainCheckout(task)).toBe(task)
  expect(await listWorktrees(task)).toMatchObject([{ path: task, branch: 'task' }])
})

test('a checkout whose making was cut off can be made again', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const folder = join(scratchFolder(), 'review')
  await addWorktree(repo, folder, 'HEAD')
  // Git leaves a locked worktree behind if it is killed.
  runGit(repo, 'worktree', 'lock', folder)
  rmSync(folder, { recursive: true })
  await addWorktree(repo, folder, 'HEAD')
  expect(await listWorktrees(repo)).toHaveLength(2)
})

test('outside a repository there is no root, no main checkout and no worktree', async () => {
  const folder = scratchFolder()
  expect(() => repoRoot(folder)).toThrow(/^git rev-parse --show-toplevel failed: fatal: not a git repository/)
  expect(() => mainCheckout(folder)).toThrow(/not a git repository/)
  await expect(listWorktrees(folder)).rejects.toThrow(/not a git repository/)
})

test('a worktree that was removed and made again is found at once, whatever lay there meanwhile', () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  for (const folder of [join(repo, '.agents', 'task'), join(scratchFolder(), 'task')]) {
    runGit(repo, 'worktree', 'add', '--quiet', '--detach', folder)
    expect(repoRoot(folder)).toBe(folder)
    runGit(repo, 'worktree', 'remove', folder)
    mkdirSync(folder)
    expect(attempt(() => repoRoot(folder))).toBe(folder.startsWith(repo) ? repo : undefined)
    runGit(repo, 'worktree', 'add', '--quiet', '--detach', folder)
    expect(repoRoot(folder)).toBe(folder)
  }
})

test('a shared git folder that lies in no checkout leaves the worktree as its own main checkout', () => {
  expect(mainCheckoutOf('/code/app', '.git')).toBe('/code/app')
  expect(mainCheckoutOf('/code/other', '/code/app/.git')).toBe('/code/app')
  expect(mainCheckoutOf('/code/app/module', '/code/app/.git/modules/module')).toBe('/code/app/module')
})

test('a status gives names as they are, and the old one of a rename', async () => {
  const repo = scratchRepo({ 'old name.txt': 'some text\n'.repeat(9), 'ü\n"x".txt': '' })
  runGit(repo, 'mv', 'old name.txt', 'new -> name.txt')
  writeFiles(repo, { 'ü\n"x".txt': 'x' })
  expect(await readStatus(repo)).toEqual([
    { path: 'new -> name.txt', code: 'R ', oldPath: 'old name.txt' },
    { path: 'ü\n"x".txt', code: ' M' },
  ])
  expect(parseStatus('')).toEqual([])
})
