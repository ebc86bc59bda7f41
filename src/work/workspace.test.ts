import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { runGit, scratchFolder, scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { Workspace } from './workspace.ts'

/** A tracker that looks only when it is told to. */
function watch(...repos: string[]): Workspace {
  const ws = new Workspace({ repos, persist: false })
  onTestFinished(() => ws.stop())
  return ws
}

test('each worktree with work in it is a change, compared with where it left main', async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  // Inside the checkout, where agents like to keep theirs: its work is none of the checkout's.
  const task = join(repo, '.claude/worktrees/task')
  runGit(repo, 'worktree', 'add', '--quiet', '-b', 'task', task)
  const ws = watch(join(task, '.'))
  await ws.tick()
  expect([ws.repos, ws.list()]).toEqual([[repo], []])

  // A pull moves origin's main and not the local one: what it brought is nobody's work here.
  writeFiles(task, { 'pulled.txt': '' })
  runGit(task, 'add', '--all')
  runGit(task, 'commit', '--quiet', '--message', 'Pulled')
  runGit(task, 'update-ref', 'refs/remotes/origin/main', 'HEAD')
  writeFiles(task, { 'own.txt': '', '.quillmap/comments.json': '[]', 'with blank é.txt': '' })
  runGit(task, 'add', 'own.txt')
  runGit(task, 'commit', '--quiet', '--message', 'Own work')
  writeFiles(repo, { '.quillmap/atlas.json': '{}' })
  await ws.tick()
  expect(ws.list()).toMatchObject([
    {
      path: task,
      repoPath: repo,
      branch: 'task',
      target: 'main',
      ahead: 1,
      behind: 0,
      changed: 1,
      subject: 'Own work',
    },
  ])

  runGit(repo, 'worktree', 'remove', '--force', task)
  await ws.tick()
  expect(ws.list()).toEqual([])
})

test('an edit to an edited file brings a new analysis, and a new repository has one before its first commit', async () => {
  const repo = scratchFolder()
  runGit(repo, 'init', '--quiet')
  writeFiles(repo, { 'a.txt': 'one\n' })
  const ws = watch(repo)
  const lines = () => ws.get(ws.list()[0]!.id)?.analysis?.files[0]?.hunks[0]?.lines.map((line) => line.text)

  let next = once(ws, 'analysis')
  await ws.tick()
  await next
  expect(lines()).toEqual(['one'])

  next = once(ws, 'analysis')
  writeFiles(repo, { 'a.txt': 'one\ntwo\n' })
  await ws.tick()
  expect(await next).toMatchObject([{ version: 2, reason: '1 files changed' }])
  expect(lines()).toEqual(['one', 'two'])
})

test('an analysis that fails says why, and works once the cause is gone', async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  writeFiles(repo, { 'a.txt': 'b\n' })
  const ws = watch(repo)
  const index = join(repo, '.git/index')
  const sound = readFileSync(index)
  ws.on('new-session', () => writeFileSync(index, 'no index'))

  const failed = once(ws, 'analysis-error')
  await ws.tick()
  expect(await failed).toMatchObject([{ error: expect.stringMatching(/^git diff .* failed: /) }])

  writeFileSync(index, sound)
  const analysed = once(ws, 'analysis')
  ws.retryAnalysis([...ws.sessions.values()][0]!)
  expect(await analysed).toMatchObject([{ version: 1, reason: 'new work detected' }])
})
