import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { commitAll, idOf, runGit, scratchFolder, scratchRepo } from '../../../test/support/scratch.ts'
import { mainBranch } from './main-branch.ts'
import { commitOf, fullRef, resolveBase, safeRevision, shortRef } from './refs.ts'

const commit = (repo: string, name: string) => commitAll(repo, { [name]: name })

test('converts short names to full refs and back', () => {
  const id = 'a'.repeat(40)
  const names = ['main', 'feature/x', 'origin/main', 'HEAD', id]
  const refs = ['refs/heads/main', 'refs/heads/feature/x', 'refs/remotes/origin/main', 'HEAD', id]
  expect(names.map(fullRef)).toEqual(refs)
  expect(refs.map(fullRef)).toEqual(refs)
  expect(refs.map(shortRef)).toEqual(names)
  expect(() => safeRevision('--output=x')).toThrow('"--output=x" doesn\'t name a commit.')
})

test('compares with the fork point from the main branch, or else with HEAD if no base is given', () => {
  const repo = scratchRepo({ a: 'a' })
  const start = idOf(repo, 'HEAD')
  expect(resolveBase(repo, 'anything')).toBe('anything')
  expect(resolveBase(repo)).toBe('HEAD')

  runGit(repo, 'checkout', '--quiet', '-b', 'master')
  commit(repo, 'b')
  // A tag with the name of the branch mustn't be used instead.
  runGit(repo, 'tag', 'main')
  expect(resolveBase(repo)).toBe(start)
  runGit(repo, 'checkout', '--quiet', '--detach')
  expect(resolveBase(repo)).toBe(start)

  runGit(repo, 'branch', '--quiet', '-D', 'main')
  expect(resolveBase(repo)).toBe(idOf(repo, 'master'))
  runGit(repo, 'branch', '--quiet', '-m', 'master', 'trunk')
  expect(resolveBase(repo)).toBe(idOf(repo, 'trunk'))
  runGit(repo, 'branch', '--quiet', '-m', 'trunk', 'other')
  expect(resolveBase(repo)).toBe('HEAD')
})

test("compares with the closer copy of origin's default branch", () => {
  const origin = scratchRepo({ a: 'a' }, { branch: 'develop' })
  runGit(origin, 'branch', 'main')
  commit(origin, 'b')
  const clone = `${scratchFolder()}/clone`
  runGit(origin, 'clone', '--quiet', origin, clone)
  runGit(clone, 'checkout', '--quiet', '-b', 'task')
  const fork = commit(clone, 'pulled')
  runGit(clone, 'update-ref', 'refs/remotes/origin/develop', fork)
  commit(clone, 'own')
  expect(resolveBase(clone)).toBe(fork)
  runGit(clone, 'branch', '--quiet', '-D', 'develop')
  expect(resolveBase(clone)).toBe(fork)
})

test('resolves a revision to a commit id, and leaves it unchanged if it names none', () => {
  const repo = scratchRepo({ a: 'a' })
  const id = idOf(repo, 'HEAD')
  expect(commitOf(repo, 'main')).toBe(id)
  expect(commitOf(repo, id.toUpperCase())).toBe(id)
  for (const unknown of ['b'.repeat(40), 'no-such', '--all']) expect(commitOf(repo, unknown)).toBe(unknown)
})

test("finds the main branch: origin's default, or else one with a usual name, or else the one checked out", async () => {
  const origin = scratchRepo({ a: 'a' }, { branch: 'stable' })
  expect(await mainBranch(origin)).toBe('stable')
  // In the main checkout, the user may be on a branch with a task.
  runGit(origin, 'branch', '--move', 'trunk')
  runGit(origin, 'checkout', '--quiet', '-b', 'task')
  expect(await mainBranch(origin)).toBe('trunk')
  runGit(origin, 'checkout', '--quiet', 'trunk')
  runGit(origin, 'branch', 'main')
  expect(await mainBranch(origin)).toBe('main')
  const clone = `${scratchFolder()}/clone`
  runGit(origin, 'clone', '--quiet', origin, clone)
  expect(await mainBranch(clone)).toBe('trunk')
  runGit(clone, 'branch', '--move', 'main')
  runGit(clone, 'update-ref', '-d', 'refs/remotes/origin/trunk')
  expect(await mainBranch(clone)).toBe('main')
})

test('asks git for HEAD again only after it may have moved', async () => {
  const repo = scratchRepo({ a: 'a' })
  // Recent changes aren't cached yet.
  await wait(150)
  const id = commitOf(repo, 'HEAD')
  const trace = join(scratchFolder(), 'trace')
  process.env.GIT_TRACE = trace
  expect([commitOf(repo, 'HEAD'), existsSync(trace)]).toEqual([id, false])
  delete process.env.GIT_TRACE
  expect(commitOf(repo, 'HEAD')).toBe(id)
  expect(commit(repo, 'b')).toBe(commitOf(repo, 'HEAD'))
})
