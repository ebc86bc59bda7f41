import { join } from 'node:path'
import { expect, test } from 'vitest'
import { commitAll, idOf, runGit, scratchFolder, scratchRepo } from '../../../test/support/scratch.ts'
import { changeIdOf } from '../../base/change-id.ts'
import type { WorktreeSession } from '../change/worktree-session.ts'
import { Bases } from './bases.ts'

const TARGETS = ['main', 'origin/main']

const commit = (worktree: string, name: string) => commitAll(worktree, { [name]: name })

function addWorktree(repo: string, ...args: string[]): string {
  const worktree = join(scratchFolder(), 'worktree')
  runGit(repo, 'worktree', 'add', '--quiet', worktree, ...args)
  return worktree
}

/** Finds the base without any cache. */
const baseOf = (worktree: string, ...stackable: string[]) =>
  new Bases({ persist: false }).baseOf(worktree, TARGETS, new Set(stackable), true)

test('compares a change with the closer one of main and origin/main', async () => {
  const repo = scratchRepo({ a: 'a' })
  const start = idOf(repo, 'HEAD')
  const task = addWorktree(repo, '-b', 'task')
  expect(await baseOf(task, 'task')).toEqual({ base: start })

  // A pull moves origin/main, but not the local main.
  const pulled = commit(task, 'pulled')
  runGit(repo, 'update-ref', 'refs/remotes/origin/main', pulled)
  commit(task, 'own')
  expect(await baseOf(task)).toEqual({ base: pulled })
  expect(await new Bases({ persist: false }).baseOf(task, ['main'])).toEqual({ base: start })
  expect(await new Bases({ persist: false }).baseOf(task, ['gone'])).toEqual({ base: 'HEAD' })
})

test('compares a stacked branch with its parent until it is rebased off it', async () => {
  const repo = scratchRepo({ a: 'a' })
  const parent = addWorktree(repo, '-b', 'parent')
  const cut = commit(parent, 'parent')
  const child = addWorktree(repo, '-b', 'child', 'parent')
  commit(child, 'child')
  expect(await baseOf(child, 'parent', 'child')).toEqual({ base: cut, stackedOn: 'parent' })

  // After a squash merge, the parent's commit still isn't in the history of main.
  runGit(repo, 'merge', '--quiet', '--squash', 'parent')
  runGit(repo, 'commit', '--quiet', '--message', 'Squashed')
  runGit(repo, 'worktree', 'remove', '--force', parent)
  runGit(repo, 'branch', '--quiet', '-D', 'parent')
  expect(await baseOf(child)).toEqual({ base: cut, stackedOn: 'parent' })
  runGit(child, 'rebase', '--quiet', '--onto', 'main', cut)
  expect(await baseOf(child)).toEqual({ base: idOf(repo, 'main') })
})

test('names a parent without a branch by its commit, and finds none for a branch created on a detached HEAD', async () => {
  const repo = scratchRepo({ a: 'a' })
  const start = idOf(repo, 'HEAD')
  const task = addWorktree(repo, '--detach')
  const first = commit(task, 'one')
  runGit(task, 'switch', '--quiet', '--create', 'named')
  commit(task, 'two')
  expect(await baseOf(task)).toEqual({ base: start })

  runGit(task, 'switch', '--quiet', '--create', 'from-id', first)
  runGit(task, 'branch', '--quiet', '-D', 'named')
  commit(task, 'three')
  expect(await baseOf(task)).toEqual({ base: first, stackedOn: first.slice(0, 8) })
})

test('includes the first commits of a branch that was fetched, or that was created to move them off main', async () => {
  const origin = scratchRepo({ a: 'a' })
  const start = idOf(origin, 'HEAD')
  runGit(origin, 'switch', '--quiet', '--create', 'team/feature')
  commit(origin, 'pushed')
  runGit(origin, 'switch', '--quiet', 'main')
  const clone = join(scratchFolder(), 'clone')
  runGit(origin, 'clone', '--quiet', '--origin', 'origin', origin, clone)
  runGit(clone, 'remote', 'add', 'upstream', origin)
  runGit(clone, 'fetch', '--quiet', '--all')
  const feature = addWorktree(clone, '-b', 'team/feature', 'refs/remotes/origin/team/feature')
  expect(await baseOf(feature)).toEqual({ base: start })
  commit(feature, 'more')
  expect(await baseOf(feature)).toEqual({ base: start })
  runGit(feature, 'switch', '--quiet', '--detach')
  runGit(clone, 'branch', '--quiet', '-D', 'team/feature')
  runGit(feature, 'switch', '--quiet', '--create', 'team/feature', 'upstream/team/feature')
  expect(await baseOf(feature)).toEqual({ base: start })

  commit(clone, 'on-main')
  const moved = addWorktree(clone, '-b', 'moved', 'main')
  runGit(clone, 'reset', '--quiet', '--hard', 'origin/main')
  expect(await baseOf(moved)).toEqual({ base: start })
})

test('of two branches at the same commit, only a pushed one can be the parent of an unpushed one', async () => {
  const repo = scratchRepo({ a: 'a' })
  const start = idOf(repo, 'HEAD')
  const task = addWorktree(repo, '-b', 'new')
  const head = commit(task, 'work')
  runGit(task, 'branch', 'other')
  runGit(task, 'reflog', 'expire', '--expire=all', 'refs/heads/new')
  expect(await baseOf(task, 'other')).toEqual({ base: start })
  runGit(task, 'update-ref', 'refs/remotes/origin/other', head)
  expect(await baseOf(task, 'other')).toEqual({ base: head, stackedOn: 'other' })
  runGit(task, 'update-ref', 'refs/remotes/origin/new', head)
  expect(await baseOf(task, 'other')).toEqual({ base: start })
})

test('finds the base again when a target moves, also without an origin', async () => {
  const repo = scratchRepo({ a: 'a' })
  const task = addWorktree(repo, '-b', 'task')
  commit(task, 'own')
  const bases = new Bases({ persist: false })
  expect(await bases.baseOf(task, TARGETS)).toEqual({ base: idOf(repo, 'main') })
  const moved = commit(repo, 'more')
  runGit(task, 'rebase', '--quiet', 'main')
  expect(await bases.baseOf(task, TARGETS)).toEqual({ base: moved })
})

test('compares a change with main while main is being merged into it', async () => {
  const repo = scratchRepo({ a: 'a' })
  const task = addWorktree(repo, '-b', 'task')
  commit(task, 'own')
  const bases = new Bases({ persist: false })
  const before = await bases.baseOf(task, TARGETS)
  const more = commit(repo, 'more')
  runGit(task, 'merge', '--quiet', '--no-commit', 'main')
  expect(await bases.baseOf(task, TARGETS)).toEqual({ base: more })
  runGit(task, 'merge', '--abort')
  expect(await bases.baseOf(task, TARGETS)).toEqual(before)
})

test("offers a branch and its pushed copy once, and stores the user's choice", async () => {
  const repo = scratchRepo({ a: 'a' })
  const task = addWorktree(repo, '-b', 'task')
  runGit(repo, 'update-ref', 'refs/remotes/origin/main', commit(task, 'pulled'))
  runGit(repo, 'symbolic-ref', 'refs/remotes/origin/HEAD', 'refs/remotes/origin/main')
  const parent = commit(task, 'parent')
  runGit(repo, 'branch', 'parent', parent)
  runGit(repo, 'update-ref', 'refs/remotes/origin/parent', parent)
  runGit(repo, 'update-ref', 'refs/remotes/origin/task', parent)
  commit(task, 'own')

  const bases = new Bases({ persist: true })
  const change = { id: changeIdOf(task), path: task, repo, branch: 'task' } as WorktreeSession
  expect(await bases.options(change)).toEqual([
    { ref: 'parent', label: 'parent', ahead: 1 },
    { ref: 'origin/main', label: 'origin/main', ahead: 2 },
    { ref: 'main', label: 'main', ahead: 3 },
  ])

  bases.pick(task, 'parent', 'task')
  const restarted = new Bases({ persist: true })
  // During a rebase, no branch is checked out.
  expect(['task', undefined, 'next'].map((branch) => restarted.picked(task, branch))).toEqual([
    'parent',
    'parent',
    undefined,
  ])
  bases.pick(task, null)
  expect([bases.picked(task), new Bases({ persist: true }).picked(task)]).toEqual([undefined, undefined])
})
