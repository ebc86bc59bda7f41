import { EventEmitter, once } from 'node:events'
import { rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Atlas } from '../../../common/records/atlas.ts'
import { idOf, runGit, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import type { TrackerEvents } from '../change/tracker-events.ts'
import { newSession } from '../change/worktree-session.ts'
import { type WrittenAnalysis, writeAnalysis } from '../change/written-analysis.ts'
import { AnalysisQueue, type QueueOptions } from './analysis-queue.ts'
import { LimitExceeded, Preempted } from './analyzer.ts'
import { cooldown, isWaitOver, type Priorities, pickNext } from './queue-rules.ts'
import { throttleProgress } from './throttle-progress.ts'

const PATIENCE = { interval: 5, timeout: 30_000 }
const ANALYSIS = {
  agentCommand: null,
  summary: { filesChanged: 2 },
  files: [] as Analysis['files'],
  impacted: [] as Analysis['impacted'],
} as Analysis

test('picks awaited changes first, then finished turns, then changes without an analysis, preferring open ones', () => {
  const nobody: Priorities = { onScreen: new Set(), urgent: new Set(), stepDone: new Set() }
  const ready = [
    { id: 'old', version: 1 },
    { id: 'seen', version: 2 },
    { id: 'new', version: 0 },
    { id: 'newer', version: 0 },
  ]
  const next = (wanted: Partial<Priorities>) => pickNext(ready, { ...nobody, ...wanted })?.id
  expect([
    next({ onScreen: new Set(['old']), stepDone: new Set(['seen']), urgent: new Set(['newer']) }),
    next({ onScreen: new Set(['newer']), stepDone: new Set(['seen']) }),
    next({ onScreen: new Set(['old', 'newer']) }),
    next({ onScreen: new Set(['seen']) }),
  ]).toEqual(['newer', 'seen', 'newer', 'new'])
  expect(pickNext(ready.slice(0, 2), { ...nobody, onScreen: new Set(['seen']) })?.id).toBe('seen')
  expect(pickNext(ready.slice(0, 2), nobody)?.id).toBe('old')
  expect(pickNext([], nobody)).toBeUndefined()
})

test.each([
  [500, {}, 1500],
  [3000, {}, 9000],
  [4000, {}, 180_000],
  [30_000, { onScreen: true }, 2000],
  [30_000, { onScreen: true, stepDone: true }, 0],
])('after an analysis of %i ms %o, the cooldown is %i ms', (ms, change, wait) => {
  expect(cooldown(ms, { onScreen: false, stepDone: false, ...change })).toBe(wait)
})

test('ignores a cooldown if the clock was set back by an hour', () => {
  const now = Date.now()
  expect([undefined, 0, now, now + 1, now + 180_000, now + 3_600_000].map((until) => isWaitOver(until, now))).toEqual([
    true,
    true,
    true,
    false,
    false,
    true,
  ])
})

test('throttles progress reports, but passes on the first and the last one of each step', () => {
  const sent: string[] = []
  let now = 0
  const report = throttleProgress(
    ({ step, done }) => sent.push(`${step}.${done}`),
    () => now,
  )
  for (const step of [0, 1] as const) for (let done = 0; done <= 9; done++, now += 30) report({ step, done, total: 9 })
  expect(sent).toEqual(['0.0', '0.4', '0.8', '0.9', '1.0', '1.4', '1.8', '1.9'])
})

/** Starts a queue with these changes. The test ends each analysis. */
function start(names: readonly string[], options: QueueOptions = {}) {
  const repo = scratchRepo({})
  const changes = new Map(
    names.map((id) => [id, Object.assign(newSession(id, repo, join(repo, id)), { branch: id, active: true })]),
  )
  writeFiles(repo, Object.fromEntries(names.map((id) => [join(id, '.git'), ''])))
  const events = new EventEmitter<TrackerEvents>()
  const told: string[] = []
  events.on('analysis', ({ session: changeId, reason }) => told.push(`${changeId}: ${reason}`))
  events.on('analysis-error', ({ session: changeId, error }) => told.push(`${changeId}: ${error}`))
  const running: { path: string; by: object; end(error?: Error): void }[] = []
  const stopped: object[] = []
  const scan = vi.fn(async (folder: string) => ({ repo: basename(folder), head: idOf(repo) }) as Atlas)
  const startAnalyzer = () => ({
    hasQueue: false,
    isBusy: false,
    keptFor: [] as readonly string[],
    keepFor(open: readonly string[]) {
      this.keptFor = open.map((path) => basename(path))
    },
    analyzed: new Set<string>(),
    hasAnalyzed(path: string) {
      return this.analyzed.has(path)
    },
    analyze(path: string) {
      return new Promise<WrittenAnalysis>((resolve, reject) => {
        const end = (error?: Error) => {
          if (error) return reject(error)
          this.analyzed.add(path)
          resolve(writeAnalysis(ANALYSIS))
        }
        running.push({ path: basename(path), by: this, end })
      })
    },
    async scan(folder: string) {
      this.isBusy = true
      return scan(folder).finally(() => (this.isBusy = false))
    },
    preempt() {
      const at = running.findIndex(({ by }) => by === this)
      for (const job of running.splice(at, 1)) job.end(new Preempted())
    },
    stop() {
      this.analyzed.clear()
      stopped.push(this)
    },
  })
  const check = vi.fn(async () => {})
  const queue = new AnalysisQueue(
    { changes, emit: events.emit.bind(events), check, focusMoved: () => {}, changeReplaced: () => {} },
    { startAnalyzer, loadPerProcessor: () => 0, ...options },
  )
  onTestFinished(() => queue.stop())
  /** Waits for the next analysis, checks that it is of this change, and ends it. */
  const end = async (path: string, error?: Error) => {
    await vi.waitFor(() => expect(running[0]?.path).toBe(path), PATIENCE)
    running.shift()!.end(error)
  }
  return { repo, changes, queue, told, running, stopped, scan, check, end, get: (id: string) => changes.get(id)! }
}

test('retries before reporting a failure, and keeps the error until a success or a retry by the user', async () => {
  const { queue, told, end, get } = start(['a'])
  queue.enqueue(get('a'))
  await end('a', new Error('first\nmore'))
  await end('a', new Error('second\nmore'))
  await queue.idle()
  expect([told, get('a').analysisError]).toEqual([['a: second'], 'second'])

  queue.retryAnalysis(get('a'))
  expect(get('a').analysisError).toBeUndefined()
  await end('a', new Error('third'))
  await end('a')
  await queue.idle()
  expect(told).toEqual(['a: second', 'a: new work detected'])
  expect(get('a')).toMatchObject({ version: 1, failures: 0, analysis: ANALYSIS })

  queue.enqueue(get('a'))
  await end('a', new LimitExceeded('It needs more memory than there is.'))
  await queue.idle()
  expect(told.at(-1)).toBe('a: It needs more memory than there is.')
})

test('moves an analysis that blocks others to the slow lane, one at a time', async () => {
  const { queue, told, running, get } = start(['slow', 'slower', 'a', 'b'], { patienceMs: 30 })
  const reads = async (...names: string[]) =>
    vi.waitFor(() => expect(running.map(({ path }) => path).sort()).toEqual(names.sort()), PATIENCE)
  const end = (name: string) =>
    running
      .splice(
        running.findIndex(({ path }) => path === name),
        1,
      )[0]!
      .end()
  queue.enqueue(get('slow'))
  await reads('slow')
  // A slow analysis is fine until another one has to wait.
  await new Promise((done) => setTimeout(done, 60))
  queue.enqueue(get('slower'))
  await reads('slow', 'slower')
  queue.enqueue(get('a'))
  await reads('slow', 'a')
  end('a')
  queue.enqueue(get('b'))
  await reads('slow', 'b')
  end('b')
  end('slow')
  await reads('slower')
  end('slower')
  await queue.idle()
  expect(told.map((text) => text.split(':')[0])).toEqual(['a', 'b', 'slow', 'slower'])

  for (const name of ['slow', 'a']) queue.enqueue(Object.assign(get(name), { notBefore: 0 }))
  await reads('slow', 'a')
})

test('stops one analyzer after a pause, but not the one that has analyzed the open change', async () => {
  const { queue, running, stopped, get } = start(['open', 'a'], { patienceMs: 30, restMs: 60 })
  queue.focus('open')
  const whenRunning = (count: number) => vi.waitFor(() => expect(running).toHaveLength(count), PATIENCE)
  queue.enqueue(get('open'))
  await whenRunning(1)
  queue.enqueue(get('a'))
  await whenRunning(2)
  const [open, other] = running.splice(0)
  other!.end()
  open!.end()
  await vi.waitFor(() => expect(stopped).toHaveLength(1), PATIENCE)
  expect(stopped[0]).toBe(other!.by)

  queue.enqueue(Object.assign(get('open'), { notBefore: 0 }))
  await whenRunning(1)
  expect(running[0]!.by).toBe(open!.by)
})

test('keeps the analyzer that has analyzed the open change, even if a slower change has taken it along', async () => {
  const { queue, running, stopped, end, get } = start(['open', 'slow', 'a'], { patienceMs: 30, restMs: 60 })
  queue.focus('open', 'left')
  queue.enqueue(get('open'))
  await end('open')
  await queue.idle()
  queue.enqueue(get('slow'))
  await vi.waitFor(() => expect(running).toHaveLength(1), PATIENCE)
  queue.enqueue(get('a'))
  await vi.waitFor(() => expect(running).toHaveLength(2), PATIENCE)
  const [slow, other] = running.splice(0)
  queue.focus('a', 'right')
  other!.end()
  slow!.end()
  await queue.idle()
  for (const { by } of [slow!, other!]) expect(by).toMatchObject({ keptFor: ['open', 'a'] })
  // Each of them has analyzed the change of one page.
  await new Promise((done) => setTimeout(done, 200))
  expect(stopped).toEqual([])
  queue.leave('right')
  await vi.waitFor(() => expect(stopped).toEqual([other!.by]), PATIENCE)
})

test("doesn't stop an idle analyzer while it scans", async () => {
  const { queue, repo, running, stopped, scan, get } = start(['a', 'b'], { patienceMs: 30, restMs: 60 })
  const scanSlowly = () => {
    const ended = new EventEmitter()
    scan.mockImplementationOnce(async () => {
      await once(ended, 'end')
      return { repo, head: idOf(repo) } as Atlas
    })
    return () => ended.emit('end')
  }
  get('b').repo = join(repo, 'b')
  const endFirst = scanSlowly()
  queue.enqueue(get('a'))
  await vi.waitFor(() => expect(scan).toHaveBeenCalledTimes(1), PATIENCE)
  queue.enqueue(get('b'))
  await vi.waitFor(() => expect(running).toHaveLength(1), PATIENCE)
  endFirst()
  await vi.waitFor(() => expect(running).toHaveLength(2), PATIENCE)

  queue.forgetConfig(repo)
  const endNext = scanSlowly()
  const atlas = queue.atlasFor(repo)
  await vi.waitFor(() => expect(scan).toHaveBeenCalledTimes(3), PATIENCE)
  for (const { end } of running.splice(0)) end()
  await queue.idle()
  await new Promise((done) => setTimeout(done, 200))
  expect(stopped).toEqual([])
  endNext()
  await atlas
  await vi.waitFor(() => expect(stopped).toHaveLength(1), PATIENCE)
})

test('ignores the failure if the worktree was removed during its analysis', async () => {
  const { queue, told, end, get, repo } = start(['a'])
  Object.assign(get('a'), { fingerprint: 'before' })
  queue.enqueue(get('a'))
  rmSync(join(repo, 'a'), { recursive: true })
  await end('a', new Error('fatal: not a git repository'))
  await queue.idle()
  expect([told, get('a').fingerprint]).toEqual([[], undefined])
})

test('keeps edits made during an analysis as pending, and reports nothing about removed changes', async () => {
  const { queue, told, end, get, changes, running } = start(['a', 'b'])
  const a = get('a')
  a.pending = { state: 'queued', since: 1, files: ['x'] }
  queue.enqueue(a)
  await vi.waitFor(() => expect(running).toHaveLength(1), PATIENCE)
  expect(a.pending).toMatchObject({ state: 'running', since: 1, startedAt: a.analyzedAt })
  queue.enqueue(a)
  queue.enqueue(get('b'))
  await end('a')
  await vi.waitFor(() => expect(running[0]?.path).toBe('b'), PATIENCE)
  expect(a.pending).toEqual({ state: 'queued', since: a.analyzedAt, files: ['x'] })
  changes.delete('b')
  await end('b')
  await end('a')
  await queue.idle()
  expect([told, a.pending]).toEqual([['a: new work detected', 'a: 2 files changed'], undefined])
})

test('discards an analysis if the base has moved in the meantime and another one is due', async () => {
  const { queue, told, end, get, running } = start(['a'])
  const a = get('a')
  queue.enqueue(a)
  await end('a')
  await queue.idle()
  queue.enqueue(a)
  await vi.waitFor(() => expect(running).toHaveLength(1), PATIENCE)
  a.base = 'moved'
  queue.enqueue(a)
  await end('a')
  await end('a')
  await queue.idle()
  expect(told).toEqual(['a: new work detected', 'a: 2 files changed'])
})

test('on a busy machine, postpones changes with an analysis until a page opens them', async () => {
  const { queue, end, get, told } = start(['known', 'new'], { loadPerProcessor: () => 1.3 })
  get('known').version = 1
  queue.enqueue(get('known'))
  queue.enqueue(get('new'))
  await end('new')
  await queue.idle()
  expect(get('known').notBefore).toBeGreaterThan(Date.now() + 50_000)
  queue.focus('known')
  await end('known')
  await queue.idle()
  expect(told).toEqual(['new: new work detected', 'known: 2 files changed'])
})

test('prioritizes the change of each page until it shows another one or is closed', () => {
  const { queue, get } = start(['a', 'b', 'c'])
  queue.focus('a', 'left')
  queue.focus('b', 'right')
  get('a').notBefore = Date.now() + 60_000
  queue.focus('c', 'left')
  expect([[...queue.onScreen], queue.focused]).toEqual([['b', 'c'], 'c'])
  queue.focus('a', 'left')
  expect(get('a').notBefore).toBe(0)
  queue.leave('right')
  queue.leave('left')
  expect([...queue.onScreen]).toEqual(['a'])
  queue.focus('b', 'reloaded')
  expect([...queue.onScreen]).toEqual(['b'])
})

test('whenAnalyzed resolves with the current analysis, or with the reason why there is none', async () => {
  const { queue, end, get, check } = start(['a', 'same'])
  // Without this, the cooldown would be three minutes.
  const a = Object.assign(get('a'), { version: 1, notBefore: Date.now() + 180_000 })
  check.mockImplementationOnce(async () => {
    a.checked = { sig: '', at: Date.now(), checkRequests: 0 }
    queue.enqueue(a)
  })
  const waiting = queue.whenAnalyzed('a')
  expect(queue.urgent).toEqual(new Set(['a']))
  await end('a')
  expect(await waiting).toBe('analyzed')

  check.mockImplementation(async () => {
    Object.assign(get('same'), { active: false, checked: { sig: '', at: Date.now(), checkRequests: 0 } })
  })
  expect(await queue.whenAnalyzed('same')).toBe('no changes')
  expect(await queue.whenAnalyzed('gone', 10)).toBe('timed out')
  expect(await queue.whenAnalyzed('gone', 1000, AbortSignal.abort())).toBe('cancelled')
  expect(queue.urgent).toEqual(new Set())
})

test('scans a repository once per commit, and again after a configuration change', async () => {
  const { queue, repo, scan } = start([])
  const [one, same] = await Promise.all([queue.atlasFor(repo), queue.atlasFor(repo)])
  expect([one === same, await queue.atlasFor(repo)]).toEqual([true, one])
  expect(scan).toHaveBeenCalledTimes(1)
  runGit(repo, 'commit', '--quiet', '--allow-empty', '--message', 'Next')
  expect(await queue.atlasFor(repo)).not.toBe(one)
  queue.forgetConfig(repo)
  expect(queue.atlases.size).toBe(0)
  await queue.atlasFor(repo)
  expect(scan).toHaveBeenCalledTimes(3)
})
