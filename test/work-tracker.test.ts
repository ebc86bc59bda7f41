import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Analysis } from '../common/records/analysis.ts'
import type { ChangesReply } from '../common/records/work.ts'
import { startEngine, type TestEngine } from './support/engine.ts'
import { commitAll, runGit, scratchRepo, writeFiles } from './support/scratch.ts'

const PATIENCE = { timeout: 30_000, interval: 100 }

const changes = async (engine: TestEngine) =>
  ((await (await engine.ask('/api/sessions')).json()) as ChangesReply).sessions

test("lists an agent's change, follows its commits, and removes it with its worktree", async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  const engine = await startEngine({ repos: [repo] })
  const task = join(repo, '.codex/worktrees/task')
  runGit(repo, 'worktree', 'add', '--quiet', '-b', 'task', task)
  writeFiles(task, { 'a.txt': 'b\n' })
  const list = () => changes(engine)
  await expect.poll(list, PATIENCE).toMatchObject([{ path: task, agent: 'Codex', changed: 1, ahead: 0, version: 1 }])

  commitAll(task, { 'a.txt': 'b\n' }, 'Write a.txt')
  await expect.poll(list, PATIENCE).toMatchObject([{ path: task, changed: 0, ahead: 1, subject: 'Write a.txt' }])
  runGit(repo, 'worktree', 'remove', task)
  await expect.poll(list, PATIENCE).toEqual([])
})

test('uses a selected base for counts and files, also after a restart, until it is reset', async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  runGit(repo, 'switch', '--quiet', '--create', 'task')
  commitAll(repo, { 'first.txt': '1\n' })
  runGit(repo, 'branch', 'first')
  commitAll(repo, { 'second.txt': '2\n' })

  const seen = async (engine: TestEngine) => {
    const [change] = await changes(engine)
    const analysis = (await (await engine.ask(`/api/analysis?s=${change?.id}`)).json()) as Partial<Analysis>
    return [change?.ahead, change?.target, analysis.files?.map((file) => file.path)]
  }
  const engine = await startEngine({ repos: [repo] })
  await expect.poll(() => seen(engine), PATIENCE).toEqual([2, 'main', ['first.txt', 'second.txt']])
  engine.tracker.setBase(repo, 'first')
  await expect.poll(() => seen(engine), PATIENCE).toEqual([1, 'first', ['second.txt']])
  await engine.close()

  const next = await startEngine({ repos: [repo] })
  await expect.poll(() => seen(next), PATIENCE).toEqual([1, 'first', ['second.txt']])
  next.tracker.setBase(repo, null)
  await expect.poll(() => seen(next), PATIENCE).toEqual([2, 'main', ['first.txt', 'second.txt']])
})
