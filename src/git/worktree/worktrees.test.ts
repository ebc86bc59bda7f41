import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { attempt } from '../../../common/attempt.ts'
import { runGit, scratchFolder, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { parseStatus, readStatus } from '../changes/status.ts'
import { mainCheckout, mainCheckoutOf } from './main-checkout.ts'
import { repoRoot } from './repo-root.ts'
import { addWorktree, listWorktrees, parseWorktrees } from './worktrees.ts'

test('lists the worktrees of a bare repository without the repository itself', () => {
  const text =
    'worktree /r.git\nbare\n\nworktree /w 1\nHEAD abc\nbranch refs/heads/fix/x\nlocked why\n\nworktree /w2\nHEAD def\ndetached\n\n'
  expect(parseWorktrees(text)).toEqual([
    { path: '/w 1', head: 'abc', branch: 'fix/x' },
    { path: '/w2', head: 'def', detached: true },
  ])
  expect(parseWorktrees('')).toEqual([])
})

test('lists a worktree inside a checkout, finds its main checkout, and shows it as one entry of the outer status', async () => {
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

test('finds and lists a checkout whose git folder is elsewhere', async () => {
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

test('creates a worktree again after its creation was interrupted', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const folder = join(scratchFolder(), 'review')
  await addWorktree(repo, folder, 'HEAD')
  // Git leaves a locked worktree behind if it is killed.
  runGit(repo, 'worktree', 'lock', folder)
  rmSync(folder, { recursive: true })
  await addWorktree(repo, folder, 'HEAD')
  expect(await listWorktrees(repo)).toHaveLength(2)
})

test('finds no root, main checkout or worktrees outside a repository', async () => {
  const folder = scratchFolder()
  expect(() => repoRoot(folder)).toThrow(/^git rev-parse --show-toplevel failed: fatal: not a git repository/)
  expect(() => mainCheckout(folder)).toThrow(/not a git repository/)
  await expect(listWorktrees(folder)).rejects.toThrow(/not a git repository/)
})

test('finds a worktree at once that was removed and created again', () => {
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

test('returns the worktree as its own main checkout if no checkout contains the shared git folder', () => {
  expect(mainCheckoutOf('/code/app', '.git')).toBe('/code/app')
  expect(mainCheckoutOf('/code/other', '/code/app/.git')).toBe('/code/app')
  expect(mainCheckoutOf('/code/app/module', '/code/app/.git/modules/module')).toBe('/code/app/module')
})

test('reads unquoted names from a status, with the old name of a renamed file', async () => {
  const repo = scratchRepo({ 'old name.txt': 'some text\n'.repeat(9), 'ü\n"x".txt': '' })
  runGit(repo, 'mv', 'old name.txt', 'new -> name.txt')
  writeFiles(repo, { 'ü\n"x".txt': 'x' })
  expect(await readStatus(repo)).toEqual([
    { path: 'new -> name.txt', code: 'R ', oldPath: 'old name.txt' },
    { path: 'ü\n"x".txt', code: ' M' },
  ])
  expect(parseStatus('')).toEqual([])
})
