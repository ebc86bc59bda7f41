import { once } from 'node:events'
import { existsSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { runGit, scratchFolder, scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { changeIdOf } from '../base/change-id.ts'
import { readComments } from '../comments/comment-file.ts'
import { add } from '../comments/comments.ts'
import { changeRepos, loadRepos } from './change/work-state.ts'
import type { WatchFolder } from './watch/watch-folder.ts'
import { watchWithSystem } from './watch/worktree-watch.ts'
import { WorkTracker, type WorkTrackerOptions } from './work-tracker.ts'

/** Returns a tracker that checks only on request. */
function track(options: WorkTrackerOptions): WorkTracker {
  const tracker = new WorkTracker({ persist: false, ...options })
  onTestFinished(() => tracker.stop())
  return tracker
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

test('lists each worktree with work in it, compared with where it left main', async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  // Agents often create worktrees inside the checkout. Edits in there don't belong to the checkout.
  const task = addWorktree(repo, '.claude/worktrees/task', 'task')
  const tracker = track({ repos: [join(task, '.')] })
  await tracker.tick()
  expect([tracker.repos, tracker.list()]).toEqual([[repo], []])

  // A pull moves origin/main, but not the local main. The pulled commits aren't part of the change.
  commit(task, { 'pulled.txt': '' }, 'Pulled')
  runGit(task, 'update-ref', 'refs/remotes/origin/main', 'HEAD')
  commit(task, { 'own.txt': '' }, 'Own work')
  commit(task, { 'more.txt': '' }, 'More')
  writeFiles(task, { '.quillmap/comments.json': '[]', 'with blank é.txt': '' })
  writeFiles(repo, { '.quillmap/atlas.json': '{}' })
  await tracker.tick()
  const change = { path: task, repoPath: repo, branch: 'task', target: 'main', agent: 'Claude Code' }
  expect(tracker.list()).toMatchObject([{ ...change, ahead: 2, behind: 0, changed: 1, subject: 'Own work', pr: null }])
  expect(tracker.list()[0]).not.toHaveProperty('older')

  runGit(repo, 'worktree', 'remove', '--force', task)
  await tracker.tick()
  expect(tracker.list()).toEqual([])
})

test('removes a change whose edits are undone, and lists it first when it starts again', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const [one, two] = ['one', 'two'].map((name) => addWorktree(repo, `.wt/${name}`, name)) as [string, string]
  const branches = async () => {
    await tracker.tick()
    return tracker.list().map((change) => change.branch)
  }
  const tracker = track({ repos: [repo] })
  writeFiles(one, { 'a.txt': 'b' })
  expect(await branches()).toEqual(['one'])
  writeFiles(two, { 'a.txt': 'b' })
  expect(await branches()).toEqual(['two', 'one'])
  writeFiles(one, { 'a.txt': 'a' })
  expect(await branches()).toEqual(['two'])
  writeFiles(one, { 'a.txt': 'c' })
  expect(await branches()).toEqual(['one', 'two'])
})

test('keeps the order of the list over a restart', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const names = ['one', 'two', 'three']
  const folders = names.map((name) => addWorktree(repo, `.wt/${name}`, name))
  const begin = async () => {
    const tracker = track({ repos: [repo], persist: true })
    await tracker.tick()
    return { tracker, branches: () => tracker.list().map((change) => change.branch) }
  }
  const { tracker, branches } = await begin()
  for (const at of [1, 2, 0]) {
    writeFiles(folders[at]!, { 'a.txt': 'b' })
    await tracker.tick()
  }
  const order = ['one', 'three', 'two']
  expect(branches()).toEqual(order)
  writeFiles(folders[1]!, { 'a.txt': 'c' })
  tracker.stop()
  expect((await begin()).branches()).toEqual(order)
})

test('names a change after its own commits, not after those of its parent', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const parent = addWorktree(repo, '.wt/parent', 'parent')
  commit(parent, { 'a.txt': 'b' }, 'Add carts')
  const child = addWorktree(parent, '.wt/child', 'child')
  commit(child, { 'b.txt': 'b' }, 'Empty carts')
  const tracker = track({ repos: [repo] })
  await tracker.tick()
  const subjects = () => Object.fromEntries(tracker.list().map(({ branch, subject }) => [branch, subject]))
  const own = { parent: 'Add carts', child: 'Empty carts' }
  expect(subjects()).toEqual(own)
  tracker.setBase(child, 'main')
  await tracker.whenChecked()
  expect(tracker.get(changeIdOf(child))).toMatchObject({ ahead: 2 })
  expect(subjects()).toEqual(own)
})

test('keeps a change listed while its edits are stashed, but not for a stash of another worktree', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const task = addWorktree(repo, '.wt/task', 'task')
  const tracker = track({ repos: [repo] })
  const listed = async () => {
    await tracker.tick()
    return tracker.list().map((change) => change.path)
  }
  writeFiles(task, { 'a.txt': 'b' })
  expect(await listed()).toEqual([task])
  runGit(task, 'stash')
  expect(await listed()).toEqual([task])
  runGit(task, 'stash', 'drop')
  expect(await listed()).toEqual([])

  for (const worktree of [repo, task]) writeFiles(worktree, { 'a.txt': 'c' })
  expect(await listed()).toHaveLength(2)
  runGit(repo, 'stash', 'push', '--message', 'Later')
  runGit(task, 'restore', '.')
  expect(await listed()).toEqual([repo])
})

test('keeps the analysis of a change while its edits are stashed', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const tracker = track({ repos: [repo] })
  const lines = () => change.analysis?.files[0]?.hunks[0]?.lines.map((line) => line.text)
  writeFiles(repo, { 'a.txt': 'b' })
  await tracker.tick()
  await tracker.idle()
  const change = tracker.get(changeIdOf(repo))!
  change.notBefore = Date.now() + 60_000
  writeFiles(repo, { 'a.txt': 'c' })
  await tracker.tick()
  runGit(repo, 'stash')
  await tracker.tick()
  change.notBefore = 0
  tracker.retryAnalysis(change)
  await tracker.idle()
  expect(lines()).toEqual(['a', 'b'])

  runGit(repo, 'stash', 'pop')
  await tracker.tick()
  await tracker.idle()
  expect(lines()).toEqual(['a', 'c'])
})

test('analyzes a change that comes back after it was undone before its first analysis', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const task = addWorktree(repo, '.wt/task', 'task')
  const tracker = track({ repos: [repo] })
  await tracker.tick()
  const change = tracker.get(changeIdOf(task))!
  change.notBefore = Date.now() + 60_000
  commit(task, { 'own.txt': '' }, 'Own work')
  await tracker.tick()
  runGit(task, 'switch', '--quiet', '--detach', 'main')
  await tracker.tick()
  change.notBefore = 0
  tracker.retryAnalysis(change)
  await tracker.idle()
  expect([change.active, change.version]).toEqual([false, 0])

  runGit(task, 'switch', '--quiet', 'task')
  const read = once(tracker, 'analysis')
  await tracker.tick()
  await read
  expect(change.analysis?.files.map((file) => file.path)).toEqual(['own.txt'])
})

test('analyzes a change again after an edit, even before the first commit of the repository', async () => {
  const repo = scratchFolder()
  runGit(repo, 'init', '--quiet', '--initial-branch', 'trunk')
  writeFiles(repo, { 'a b.txt': 'one\n' })
  const tracker = track({ repos: [repo] })
  const session = () => tracker.get(changeIdOf(repo))!
  const lines = () => session().analysis?.files[0]?.hunks[0]?.lines.map((line) => line.text)

  let next = once(tracker, 'analysis')
  await tracker.tick()
  await next
  expect([lines(), session().target, session().onMain]).toEqual([['one'], 'trunk', true])

  // Of the same length, so that only the modification time differs.
  writeFiles(repo, { 'a b.txt': 'two\n' })
  session().notBefore = 0
  next = once(tracker, 'analysis')
  const waiting: unknown[] = []
  tracker.on('sessions', () => waiting.push(session().pending?.files))
  await tracker.tick()
  expect(await next).toMatchObject([{ version: 2, reason: '1 files changed' }])
  expect([lines(), session().pending]).toEqual([['two'], undefined])
  expect(waiting).toContainEqual(['a b.txt'])
})

test('lists the files that were edited during the first analysis as pending', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  writeFiles(repo, { 'a.txt': 'b' })
  const tracker = track({ repos: [repo] })
  const first = once(tracker, 'analysis')
  await tracker.tick()
  const change = tracker.get(changeIdOf(repo))!
  await expect.poll(() => Date.now() - change.analyzedAt!).toBeGreaterThan(20)
  writeFiles(repo, { 'a.txt': 'c' })
  await tracker.tick()
  await first
  expect(change.pending?.files).toEqual(['a.txt'])
})

test('continues the versions of a worktree that is deleted and created again', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const tracker = track({ repos: [repo] })
  for (const [at, branch] of ['first', 'second'].entries()) {
    const task = addWorktree(repo, '.wt/task', branch)
    writeFiles(task, { 'a.txt': branch })
    const read = once(tracker, 'analysis')
    await tracker.tick()
    expect(await read).toMatchObject([{ session: changeIdOf(task), version: at + 1 }])
    runGit(repo, 'worktree', 'remove', '--force', task)
    await tracker.tick()
    expect(tracker.get(changeIdOf(task))).toBeUndefined()
  }
})

test('reports why an analysis has failed twice, and succeeds once the cause is gone', async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  writeFiles(repo, { 'a.txt': 'b\n' })
  const tracker = track({ repos: [repo] })
  const index = join(repo, '.git/index')
  const sound = readFileSync(index)
  tracker.on('new-session', () => writeFileSync(index, 'no index'))

  const failed = once(tracker, 'analysis-error')
  await tracker.tick()
  expect(await failed).toMatchObject([{ error: expect.stringMatching(/^git .* failed: /) }])

  writeFileSync(index, sound)
  const analyzed = once(tracker, 'analysis')
  tracker.retryAnalysis(tracker.get(changeIdOf(repo))!)
  expect(await analyzed).toMatchObject([{ version: 1, reason: 'new work detected' }])
})

test('keeps an analysis and calls the other listeners if one of them fails', async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  writeFiles(repo, { 'a.txt': 'b\n' })
  const tracker = track({ repos: [repo] })
  const log: string[] = []
  const fail = (text: string) => () => {
    throw new Error(text)
  }
  tracker.on('log', (text) => log.push(text)).on('log', fail('no log'))
  tracker.on('new-session', fail('no list')).on('analysis', fail('no page'))
  const analyzed = once(tracker, 'analysis')
  await tracker.tick()
  await analyzed
  await tracker.idle()
  expect(tracker.get(changeIdOf(repo))).toMatchObject({ version: 1, failures: 0 })
  expect(log).toEqual(expect.arrayContaining(['no list', 'no page']))
  expect(log.join()).not.toContain('failed')
})

test('applies a base that was picked during a check with the next check, and keeps it if branches are renamed', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const task = addWorktree(repo, '.wt/task', 'task')
  commit(task, { 'a.txt': 'b' }, 'First')
  runGit(task, 'branch', 'first')
  commit(task, { 'a.txt': 'c' }, 'Second')
  const tracker = track({ repos: [repo] })
  const id = changeIdOf(task)
  await tracker.tick()
  expect(tracker.get(id)).toMatchObject({ ahead: 2, basePicked: false })
  expect((await tracker.baseOptions(id)).map((option) => option.ref)).toEqual(['first', 'main'])

  // The event comes from the main checkout, when the check of the task is already running.
  for (const worktree of [repo, task]) writeFiles(worktree, { 'a.txt': 'edited' })
  tracker.once('sessions', () => tracker.setBase(task, 'first'))
  await tracker.tick()
  expect(tracker.get(id)).toMatchObject({ ahead: 2, checked: undefined })
  await tracker.whenChecked()
  expect(tracker.get(id)).toMatchObject({ ahead: 1, basePicked: true, stackedOn: 'first', target: 'first' })

  runGit(task, 'branch', '--move', 'first', 'start')
  runGit(task, 'branch', '--move', 'task', 'draft')
  runGit(task, 'branch', '--move', 'draft', 'pay-later')
  await tracker.tick()
  expect(tracker.get(id)).toMatchObject({ ahead: 1, basePicked: true, target: 'start', branch: 'pay-later' })
  tracker.setBase(task, null)
  await tracker.whenChecked()
  expect(tracker.get(id)).toMatchObject({ ahead: 2, basePicked: false, target: 'main' })
})

test('with file events, checks a worktree only after an event or a change in git', async () => {
  const events = new Map<string, Parameters<WatchFolder>[1]>()
  const watchFolder: WatchFolder = (folder, onEvent) => {
    events.set(folder, onEvent)
    return { close: () => events.delete(folder) }
  }
  const repo = scratchRepo({ 'a.txt': 'a' })
  const task = addWorktree(repo, '.claude/worktrees/task', 'task')
  const tracker = track({ repos: [repo], pollMs: 1e9, watchFolder })
  tracker.start()
  const edited = async () => {
    await tracker.whenChecked()
    return tracker.list().map((change) => change.path)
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
  await tracker.tick()
  expect([...events.keys()]).toEqual([repo])
  tracker.stop()
  expect(events.size).toBe(0)
})

test('analyzes a shown change after a save, and finds edits whose events are late', async () => {
  const events = new Map<string, Parameters<WatchFolder>[1]>()
  const watchFolder: WatchFolder = (folder, onEvent) => {
    events.set(folder, onEvent)
    return { close: () => events.delete(folder) }
  }
  const repo = scratchRepo({ 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c' })
  writeFiles(repo, { 'c.txt': 'edited' })
  const tracker = track({ repos: [repo], pollMs: 1e9, watchFolder })
  const id = changeIdOf(repo)
  const edited = () => tracker.get(id)?.analysis?.files.map(({ path }) => path)
  tracker.start()
  await expect.poll(edited).toEqual(['c.txt'])
  tracker.focus(id)
  await tracker.whenChecked()

  const { analyzedAt } = tracker.get(id)!
  writeFiles(repo, { 'a.txt': 'edited' })
  events.get(repo)!('a.txt')
  await expect.poll(() => tracker.get(id)!.analyzedAt).not.toBe(analyzedAt)
  // Undone while it is analyzed.
  writeFiles(repo, { 'a.txt': 'a' })
  events.get(repo)!('a.txt')
  await tracker.whenChecked()
  await tracker.idle()
  await expect.poll(edited).toEqual(['c.txt'])

  writeFiles(repo, { 'a.txt': 'edited', 'b.txt': 'edited' })
  events.get(repo)!('a.txt')
  await expect.poll(edited).toEqual(['a.txt', 'b.txt', 'c.txt'])
  writeFiles(repo, { 'a.txt': 'a' })
  rmSync(join(repo, 'b.txt'))
  events.get(repo)!('a.txt')
  await expect.poll(() => tracker.get(id)?.analysis?.files.map(({ status }) => status)).toEqual(['deleted', 'modified'])
  runGit(repo, 'checkout', '--quiet', '.')
  events.get(repo)!('c.txt')
  await expect.poll(() => tracker.get(id)?.active).toBe(false)
})

test('finds an edit made before file events start, and keeps watching the worktree', async () => {
  const watched = new Set<string>()
  const watchFolder: WatchFolder = (folder) => {
    watched.add(folder)
    return { close: () => watched.delete(folder) }
  }
  const repo = scratchRepo({ 'a.txt': 'a' })
  const tracker = track({ repos: [repo], pollMs: 1e9, watchFolder })
  tracker.start()
  await expect.poll(() => tracker.get(changeIdOf(repo))?.checked).toBeDefined()
  writeFiles(repo, { 'a.txt': 'b' })
  await tracker.whenChecked()
  expect([tracker.list().length, [...watched]]).toEqual([1, [repo]])
})

test('finds every edit that is made while file events start, without reading the other worktrees again', async () => {
  const repo = scratchRepo({ 'a.txt': 'a', 'src/b.txt': 'b', '.gitignore': 'dist' })
  const edits: Record<string, (worktree: string) => void> = {
    none: () => {},
    inPlace: (worktree) => writeFiles(worktree, { 'src/b.txt': 'c' }),
    removed: (worktree) => rmSync(join(worktree, 'src/b.txt')),
    added: (worktree) => writeFiles(worktree, { 'src/new/c.txt': 'c' }),
    unignored: (worktree) => writeFiles(worktree, { '.gitignore': '' }),
    late: () => {},
    later: () => {},
  }
  const worktrees = new Map(Object.keys(edits).map((name) => [name, addWorktree(repo, `.wt/${name}`, name)]))
  // Files that were just created could have been edited at the same time.
  await wait(150)
  const reported = new Set<string>()
  const watchFolder: WatchFolder = (folder, onEvent, ...more) => {
    const report = (path: string | null) => {
      reported.add(folder)
      onEvent(path)
    }
    return watchWithSystem(folder, report, ...more)
  }
  const tracker = track({ repos: [repo], pollMs: 1e9, watchFolder })
  tracker.start()
  await expect.poll(() => tracker.isSorted).toBe(true)
  for (const [name, worktree] of worktrees) edits[name]!(worktree)
  const started = tracker.whenChecked()
  writeFiles(worktrees.get('late')!, { 'a.txt': 'b' })
  await started
  writeFiles(worktrees.get('later')!, { 'a.txt': 'b' })
  const edited = async () => {
    await tracker.whenChecked()
    return tracker.list().map(({ branch }) => branch)
  }
  await expect.poll(edited).toHaveLength(Object.keys(edits).length - 1)
  expect(await edited()).not.toContain('none')
  expect(reported).not.toContain(worktrees.get('none'))
})

test('keeps watching a worktree that is edited before the watch is ready', async () => {
  const watched = new Set<string>()
  const watchFolder: WatchFolder = (folder) => {
    watched.add(folder)
    return { isReady: false, close: () => watched.delete(folder) }
  }
  const repo = scratchRepo({ 'a.txt': 'a' })
  const tracker = track({ repos: [repo], pollMs: 1e9, watchFolder })
  tracker.start()
  await expect.poll(() => tracker.get(changeIdOf(repo))?.checked).toBeDefined()
  tracker.focus(changeIdOf(repo))
  for (const [edits, path] of ['a.txt', 'b.txt'].entries()) {
    writeFiles(repo, { [path]: 'b' })
    await tracker.whenChecked()
    expect([tracker.list()[0]?.changed, [...watched]]).toEqual([edits + 1, [repo]])
  }
})

test('keeps the list while git is missing, and logs that once', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const tracker = track({ repos: [repo] })
  writeFiles(repo, { 'a.txt': 'b' })
  await tracker.tick()
  const known = tracker.list()
  const log: string[] = []
  tracker.on('log', (text) => log.push(text))

  // Without a change in the repository, the tracker wouldn't run git.
  runGit(repo, 'branch', 'other')
  const { PATH } = process.env
  process.env.PATH = scratchFolder()
  try {
    await tracker.tick()
    await tracker.tick()
  } finally {
    process.env.PATH = PATH
  }
  const reason = "git isn't installed or isn't on the search path"
  expect([tracker.list(), tracker.trouble, log]).toEqual([
    known,
    `Quillo can't read ${repo}: ${reason}.`,
    [`couldn't look at ${repo}: ${reason}`],
  ])
  await expect
    .poll(async () => {
      await tracker.tick()
      return tracker.trouble
    })
    .toBeUndefined()
})

test('adds a repository by any folder in it, and again after it was removed', async () => {
  const gone = join(scratchFolder(), 'gone')
  const repo = scratchRepo({ 'src/deep/a.txt': 'a' })
  const task = addWorktree(repo, '.wt/task', 'task')
  const agents = scratchRepo({ 'a.txt': 'a' }, { folder: join(homedir(), '.codex/plugin') })
  changeRepos(() => [gone, agents])
  const tracker = track({ persist: true })
  const log: string[] = []
  tracker.on('log', (text) => log.push(text))
  // Another program adds a repository in the meantime, which must not be lost.
  changeRepos((saved) => [...saved, '/elsewhere'])
  expect([tracker.addRepo(join(task, 'src/deep')), tracker.addRepo(repo), tracker.addRepo(scratchFolder())]).toEqual([
    repo,
    repo,
    null,
  ])
  expect([tracker.repos, loadRepos(), log]).toEqual([[gone, repo], [gone, '/elsewhere', repo], [`watching ${repo}`]])

  writeFiles(repo, { 'src/deep/a.txt': 'b' })
  await tracker.tick()
  expect(tracker.list()).toMatchObject([{ path: repo }])
  expect([tracker.removeRepo(repo), tracker.removeRepo(repo), tracker.list(), tracker.get(changeIdOf(task))]).toEqual([
    true,
    false,
    [],
    undefined,
  ])
  tracker.addRepo(repo)
  await tracker.tick()
  expect(tracker.list()).toMatchObject([{ path: repo }])
  expect(existsSync(join(repo, 'src/deep/a.txt'))).toBe(true)
})

test('when an agent finishes a turn, shows its name and analyzes its change without a cooldown', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const task = addWorktree(repo, '.wt/task', 'task')
  writeFiles(repo, { 'src/a.txt': 'b' })
  const tracker = track({ repos: [repo] })
  const report = { kind: 'codex', sessionId: '1', cwd: join(repo, 'src') } as const
  const first = once(tracker, 'analysis')
  await tracker.tick()
  await first
  const change = tracker.get(changeIdOf(repo))!
  change.notBefore = Date.now() + 60_000

  const again = once(tracker, 'analysis')
  expect(tracker.agentEvent({ ...report, earlier: [task, '/'], event: 'stop' })).toMatchObject({
    worktrees: [{ worktree: repo, worktreeId: change.id }, { worktree: task }],
    agent: { key: 'codex:1', state: 'idle' },
  })
  expect(await again).toMatchObject([{ version: 2 }])
  expect(tracker.list()).toMatchObject([{ agent: 'Codex', agents: [{ key: 'codex:1' }] }])

  expect(tracker.agentEvent({ ...report, cwd: scratchFolder(), event: 'prompt' })).toBeNull()
  expect(tracker.list()).toMatchObject([{ agents: [{ state: 'working' }] }])
  expect(tracker.agentEvent({ ...report, cwd: scratchFolder(), event: 'stop' })).toBeNull()
  expect(tracker.list()).toMatchObject([{ agents: [{ state: 'idle' }] }])

  // An agent can edit a worktree without working in it.
  tracker.agentEvent({ ...report, kind: 'claude', cwd: scratchFolder(), earlier: [repo], event: 'stop' })
  expect(tracker.list()).toMatchObject([{ agent: 'Claude Code' }])
})

test('notes when a worktree switches to other work, but not when its branch gets another name', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const tracker = track({ repos: [repo] })
  for (const branch of ['one', 'two']) {
    runGit(repo, 'checkout', '--quiet', '-b', branch, 'main')
    writeFiles(repo, { 'a.txt': branch })
    runGit(repo, 'commit', '--quiet', '--all', '--message', branch)
  }
  const switchedAfter = async (...command: string[]) => {
    const before = tracker.get(changeIdOf(repo))?.switchedAt
    runGit(repo, ...command)
    await tracker.tick()
    return tracker.get(changeIdOf(repo))?.switchedAt !== before
  }
  await tracker.tick()
  expect(await switchedAfter('branch', '--move', 'three')).toBe(false)
  expect(await switchedAfter('checkout', '--quiet', 'one')).toBe(true)
  // The next task may start at the same commit.
  writeFiles(repo, { 'a.txt': 'edited' })
  await tracker.tick()
  writeFiles(repo, { 'a.txt': 'one', 'b.txt': 'next' })
  expect(await switchedAfter('checkout', '--quiet', '-b', 'next')).toBe(true)
})

test('keeps comments with their branch if the worktree has left it since the last check', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  for (const branch of ['two', 'one']) {
    runGit(repo, 'checkout', '--quiet', '-b', branch, 'main')
    commit(repo, { [`${branch}.ts`]: `export const ${branch} = 1` }, branch)
  }
  const tracker = track({ repos: [repo] })
  await tracker.tick()
  const id = changeIdOf(repo)
  await tracker.whenAnalyzed(id)
  const comment = add(repo, { text: 'Why?' })
  const commentsOn = async (branch: string) => {
    runGit(repo, 'checkout', '--quiet', branch)
    const analyzed = once(tracker, 'analysis')
    tracker.retryAnalysis(tracker.get(id)!)
    await analyzed
    return readComments(repo)
  }
  expect(await commentsOn('two')).toEqual([])
  expect(await commentsOn('one')).toEqual([comment])
})

test('after a restart, still knows which agent works on the next task in a worktree', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const id = changeIdOf(repo)
  const begin = async () => {
    const tracker = track({ repos: [repo], persist: true })
    await tracker.tick()
    await tracker.whenAnalyzed(id)
    return tracker
  }
  const edit = (tracker: WorkTracker, sessionId: string) =>
    tracker.agentEvent({ kind: 'codex', sessionId, cwd: repo, event: 'edit', edited: repo })
  const checkOut = (...branch: string[]) => runGit(repo, 'checkout', '--quiet', ...branch)
  checkOut('-b', 'one')
  commit(repo, { 'a.txt': 'one' }, 'One')
  const first = await begin()
  edit(first, 'one')
  checkOut('-b', 'two', 'main')
  commit(repo, { 'b.txt': 'two' }, 'Two')
  edit(first, 'two')
  // The engine stops before it has analyzed the second task.
  first.stop()
  const second = await begin()
  expect(second.agents.lastEditor(id)?.key).toBe('codex:two')
  second.stop()
  checkOut('one')
  expect((await begin()).agents.lastEditor(id)?.key).toBe('codex:one')
})

test('guesses the agent from the current branch, not from an earlier one', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  writeFiles(repo, { 'a.txt': 'b' })
  const tracker = track({ repos: [repo] })
  const agentOn = async (branch: string) => {
    runGit(repo, 'checkout', '--quiet', '-b', branch)
    await tracker.tick()
    return tracker.list()[0]?.agent
  }
  expect([await agentOn('codex/first'), await agentOn('tidy')]).toEqual(['Codex', null])
})

test("finds the worktree of a folder, even in a submodule or in an agent's own folder", async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  const task = join(homedir(), '.claude/worktrees/task')
  runGit(repo, 'worktree', 'add', '--quiet', '-b', 'task', task)
  const library = scratchRepo({ 'lib.txt': 'a' })
  runGit(task, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library, 'lib')
  const tracker = track({ repos: [repo] })
  const folders = [task, join(task, 'lib'), library, join(homedir(), '.claude'), undefined]
  expect(folders.map((folder) => tracker.notify(folder, 'my cursor'))).toEqual([
    changeIdOf(task),
    changeIdOf(task),
    null,
    null,
    null,
  ])
})
