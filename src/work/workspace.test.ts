import { once } from 'node:events'
import { existsSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { runGit, scratchFolder, scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { sessionId } from '../base/session-id.ts'
import { changeRepos, loadRepos } from './session/work-state.ts'
import type { WatchFolder } from './watch/watch-folder.ts'
import { Workspace, type WorkspaceOptions } from './workspace.ts'

/** A tracker that looks only when it is told to. */
function track(options: WorkspaceOptions): Workspace {
  const ws = new Workspace({ persist: false, ...options })
  onTestFinished(() => ws.stop())
  return ws
}

function addWorktree(repo: string, folder: string, branch: string): string {
  const path = join(repo, folder)
  runGit(repo, 'worktree', 'add', '--quiet', '-b', branch, path)
  return path
}

function commit(folder: string, files: Record<string, string>, message: string): void {
  writeFiles(folder, files)
  runGit(folder, 'add', '--', ...Object.keys(files))
  runGit(folder, 'commit', '--quiet', '--message', message)
}

test('each worktree with work in it is a change, compared with where it left main', async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  // Inside the checkout, where agents like to keep theirs: its work is none of the checkout's.
  const task = addWorktree(repo, '.claude/worktrees/task', 'task')
  const ws = track({ repos: [join(task, '.')] })
  await ws.tick()
  expect([ws.repos, ws.list()]).toEqual([[repo], []])

  // A pull moves origin's main and not the local one: what it brought is nobody's work here.
  commit(task, { 'pulled.txt': '' }, 'Pulled')
  runGit(task, 'update-ref', 'refs/remotes/origin/main', 'HEAD')
  commit(task, { 'own.txt': '' }, 'Own work')
  commit(task, { 'more.txt': '' }, 'More')
  writeFiles(task, { '.quillmap/comments.json': '[]', 'with blank é.txt': '' })
  writeFiles(repo, { '.quillmap/atlas.json': '{}' })
  await ws.tick()
  const change = { path: task, repoPath: repo, branch: 'task', target: 'main', agent: 'Claude Code' }
  expect(ws.list()).toMatchObject([{ ...change, ahead: 2, behind: 0, changed: 1, subject: 'Own work', pr: null }])
  expect(ws.list()[0]).not.toHaveProperty('older')

  runGit(repo, 'worktree', 'remove', '--force', task)
  await ws.tick()
  expect(ws.list()).toEqual([])
})

test('work that is undone leaves the list, and stands on top when it starts again', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const [one, two] = ['one', 'two'].map((name) => addWorktree(repo, `.wt/${name}`, name)) as [string, string]
  const branches = async () => {
    await ws.tick()
    return ws.list().map((work) => work.branch)
  }
  const ws = track({ repos: [repo] })
  writeFiles(one, { 'a.txt': 'b' })
  expect(await branches()).toEqual(['one'])
  writeFiles(two, { 'a.txt': 'b' })
  expect(await branches()).toEqual(['two', 'one'])
  writeFiles(one, { 'a.txt': 'a' })
  expect(await branches()).toEqual(['two'])
  writeFiles(one, { 'a.txt': 'c' })
  expect(await branches()).toEqual(['one', 'two'])
})

test('work that was undone before it was read is read when it comes back', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const task = addWorktree(repo, '.wt/task', 'task')
  const ws = track({ repos: [repo] })
  await ws.tick()
  const session = ws.get(sessionId(task))!
  session.notBefore = Date.now() + 60_000
  commit(task, { 'own.txt': '' }, 'Own work')
  await ws.tick()
  runGit(task, 'switch', '--quiet', '--detach', 'main')
  await ws.tick()
  session.notBefore = 0
  ws.retryAnalysis(session)
  await ws.idle()
  expect([session.active, session.version]).toEqual([false, 0])

  runGit(task, 'switch', '--quiet', 'task')
  const read = once(ws, 'analysis')
  await ws.tick()
  await read
  expect(session.analysis?.files.map((file) => file.path)).toEqual(['own.txt'])
})

test('an edit to an edited file brings a new analysis, and a new repository has one before its first commit', async () => {
  const repo = scratchFolder()
  runGit(repo, 'init', '--quiet', '--initial-branch', 'trunk')
  writeFiles(repo, { 'a b.txt': 'one\n' })
  const ws = track({ repos: [repo] })
  const session = () => ws.get(sessionId(repo))!
  const lines = () => session().analysis?.files[0]?.hunks[0]?.lines.map((line) => line.text)

  let next = once(ws, 'analysis')
  await ws.tick()
  await next
  expect([lines(), session().target, session().onMain]).toEqual([['one'], 'trunk', true])

  // Of the same length, so that only the time tells.
  writeFiles(repo, { 'a b.txt': 'two\n' })
  session().notBefore = 0
  next = once(ws, 'analysis')
  const waiting: unknown[] = []
  ws.on('sessions', () => waiting.push(session().pending?.files))
  await ws.tick()
  expect(await next).toMatchObject([{ version: 2, reason: '1 files changed' }])
  expect([lines(), session().pending]).toEqual([['two'], undefined])
  expect(waiting).toContainEqual(['a b.txt'])
})

test('a worktree that is made anew where one was counts its versions on', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const ws = track({ repos: [repo] })
  for (const [at, branch] of ['first', 'second'].entries()) {
    const task = addWorktree(repo, '.wt/task', branch)
    writeFiles(task, { 'a.txt': branch })
    const read = once(ws, 'analysis')
    await ws.tick()
    expect(await read).toMatchObject([{ session: sessionId(task), version: at + 1 }])
    runGit(repo, 'worktree', 'remove', '--force', task)
    await ws.tick()
    expect(ws.get(sessionId(task))).toBeUndefined()
  }
})

test('an analysis that fails twice says why, and works once the cause is gone', async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  writeFiles(repo, { 'a.txt': 'b\n' })
  const ws = track({ repos: [repo] })
  const index = join(repo, '.git/index')
  const sound = readFileSync(index)
  ws.on('new-session', () => writeFileSync(index, 'no index'))

  const failed = once(ws, 'analysis-error')
  await ws.tick()
  expect(await failed).toMatchObject([{ error: expect.stringMatching(/^git .* failed: /) }])

  writeFileSync(index, sound)
  const analysed = once(ws, 'analysis')
  ws.retryAnalysis(ws.get(sessionId(repo))!)
  expect(await analysed).toMatchObject([{ version: 1, reason: 'new work detected' }])
})

test('a base picked while a look is under way counts from the next one on', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const task = addWorktree(repo, '.wt/task', 'task')
  commit(task, { 'a.txt': 'b' }, 'First')
  runGit(task, 'branch', 'first')
  commit(task, { 'a.txt': 'c' }, 'Second')
  const ws = track({ repos: [repo] })
  const id = sessionId(task)
  await ws.tick()
  expect(ws.get(id)).toMatchObject({ ahead: 2, basePicked: false })
  expect((await ws.baseOptions(id)).map((option) => option.ref)).toEqual(['first', 'main'])

  // The main checkout is noted first, when the task is already being read.
  for (const worktree of [repo, task]) writeFiles(worktree, { 'a.txt': 'edited' })
  ws.once('sessions', () => ws.setBase(task, 'first'))
  await ws.tick()
  expect(ws.get(id)).toMatchObject({ ahead: 2, checked: undefined })
  await ws.whenChecked()
  expect(ws.get(id)).toMatchObject({ ahead: 1, basePicked: true, stackedOn: 'first', target: 'first' })
  ws.setBase(task, null)
  await ws.whenChecked()
  expect(ws.get(id)).toMatchObject({ ahead: 2, basePicked: false, target: 'main' })
})

test('where files are watched, a worktree is read again only after an event of its own or a move in git', async () => {
  const events = new Map<string, Parameters<WatchFolder>[1]>()
  const watchFolder: WatchFolder = (folder, onEvent) => {
    events.set(folder, onEvent)
    return { close: () => events.delete(folder) }
  }
  const repo = scratchRepo({ 'a.txt': 'a' })
  const task = addWorktree(repo, '.claude/worktrees/task', 'task')
  const ws = track({ repos: [repo], pollMs: 1e9, watchFolder })
  ws.start()
  const edited = async () => {
    await ws.whenChecked()
    return ws.list().map((work) => work.path)
  }
  expect(await edited()).toEqual([])
  writeFiles(repo, { 'a.txt': 'b' })
  writeFiles(task, { 'a.txt': 'b' })
  events.get(repo)!('.git/index.lock')
  events.get(repo)!('sub/node_modules/x/y.js')
  events.get(repo)!('.claude/worktrees/task/a.txt')
  events.get(repo)!(null)
  expect(await edited()).toEqual([])
  events.get(task)!('a.txt')
  expect(await edited()).toEqual([task])
  runGit(repo, 'add', 'a.txt')
  utimesSync(join(repo, '.git/index'), 1, 1)
  expect(await edited()).toEqual([repo, task])

  runGit(repo, 'worktree', 'remove', '--force', task)
  await ws.tick()
  expect([...events.keys()]).toEqual([repo])
  ws.stop()
  expect(events.size).toBe(0)
})

test('while git is missing, the list stays as it was, and says so once', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const ws = track({ repos: [repo] })
  writeFiles(repo, { 'a.txt': 'b' })
  await ws.tick()
  const known = ws.list()
  const log: string[] = []
  ws.on('log', (text) => log.push(text))

  // Unless something moves there, nobody asks git.
  runGit(repo, 'branch', 'other')
  const { PATH } = process.env
  process.env.PATH = scratchFolder()
  try {
    await ws.tick()
    await ws.tick()
  } finally {
    process.env.PATH = PATH
  }
  const reason = "git isn't installed or isn't on the search path"
  expect([ws.list(), ws.trouble, log]).toEqual([
    known,
    `Quillo can't read ${repo}: ${reason}.`,
    [`couldn't look at ${repo}: ${reason}`],
  ])
  await expect
    .poll(async () => {
      await ws.tick()
      return ws.trouble
    })
    .toBeUndefined()
})

test('a repository is added from any folder in it, and comes back as it was after it is removed', async () => {
  const gone = join(scratchFolder(), 'gone')
  const repo = scratchRepo({ 'src/deep/a.txt': 'a' })
  const task = addWorktree(repo, '.wt/task', 'task')
  const agents = scratchRepo({ 'a.txt': 'a' }, { folder: join(homedir(), '.codex/plugin') })
  changeRepos(() => [gone, agents])
  const ws = track({ persist: true })
  const log: string[] = []
  ws.on('log', (text) => log.push(text))
  // What another program added meanwhile must not be lost.
  changeRepos((saved) => [...saved, '/elsewhere'])
  expect([ws.addRepo(join(task, 'src/deep')), ws.addRepo(repo), ws.addRepo(scratchFolder())]).toEqual([
    repo,
    repo,
    null,
  ])
  expect([ws.repos, loadRepos(), log]).toEqual([[gone, repo], [gone, '/elsewhere', repo], [`watching ${repo}`]])

  writeFiles(repo, { 'src/deep/a.txt': 'b' })
  await ws.tick()
  expect(ws.list()).toMatchObject([{ path: repo }])
  expect([ws.removeRepo(repo), ws.removeRepo(repo), ws.list(), ws.get(sessionId(task))]).toEqual([
    true,
    false,
    [],
    undefined,
  ])
  ws.addRepo(repo)
  await ws.tick()
  expect(ws.list()).toMatchObject([{ path: repo, version: 0 }])
  expect(existsSync(join(repo, 'src/deep/a.txt'))).toBe(true)
})

test('an agent that finishes a step names its work, and has it read before the wait is over', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const task = addWorktree(repo, '.wt/task', 'task')
  writeFiles(repo, { 'src/a.txt': 'b' })
  const ws = track({ repos: [repo] })
  const report = { kind: 'codex', sessionId: '1', cwd: join(repo, 'src') } as const
  const first = once(ws, 'analysis')
  await ws.tick()
  await first
  const session = ws.get(sessionId(repo))!
  session.notBefore = Date.now() + 60_000

  const again = once(ws, 'analysis')
  expect(ws.agentEvent({ ...report, earlier: [task, '/'], event: 'stop' })).toMatchObject({
    worktrees: [{ worktree: repo, worktreeId: session.id }, { worktree: task }],
    agent: { key: 'codex:1', state: 'idle' },
  })
  expect(await again).toMatchObject([{ version: 2 }])
  expect(ws.list()).toMatchObject([{ agent: 'Codex', agents: [{ key: 'codex:1' }] }])

  expect(ws.agentEvent({ ...report, cwd: scratchFolder(), event: 'prompt' })).toBeNull()
  expect(ws.list()).toMatchObject([{ agents: [{ state: 'working' }] }])
  expect(ws.agentEvent({ ...report, cwd: scratchFolder(), event: 'stop' })).toBeNull()
  expect(ws.list()).toMatchObject([{ agents: [{ state: 'idle' }] }])
})

test("a folder belongs to the worktree around it, also in a submodule or under an agent's own folder", async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const task = join(homedir(), '.claude/worktrees/task')
  runGit(repo, 'worktree', 'add', '--quiet', '-b', 'task', task)
  const library = scratchRepo({ 'lib.txt': 'a' })
  runGit(task, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library, 'lib')
  const ws = track({ repos: [repo] })
  const folders = [task, join(task, 'lib'), library, join(homedir(), '.claude'), undefined]
  expect(folders.map((folder) => ws.notify(folder, 'my cursor'))).toEqual([
    sessionId(task),
    sessionId(task),
    null,
    null,
    null,
  ])
})
