import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { ReviewEvent } from '../../../common/records/reviews.ts'
import type { ChangesReply } from '../../../common/records/work.ts'
import { startEngine } from '../../../test/support/engine.ts'
import { playProgram } from '../../../test/support/programs.ts'
import { commitAll, runGit, scratchFolder, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { home } from '../../base/state/home.ts'
import { listWorktrees } from '../../git/worktree/worktrees.ts'

/** Starts an engine that watches a clone of a colleague's repository, and records its review events. */
async function start() {
  playProgram('gh', 'process.exit(1)')
  const colleague = scratchRepo({ 'a.txt': 'a\n' })
  const repo = join(scratchFolder(), `app-${colleague.slice(-6)}`)
  runGit(colleague, 'clone', '--quiet', colleague, repo)
  writeFiles(repo, { 'a.txt': 'unfinished\n', 'new.txt': 'new\n' })
  const engine = await startEngine({ repos: [repo] })

  const push = (branch: string, name: string) => {
    runGit(colleague, 'checkout', '--quiet', '-B', branch)
    commitAll(colleague, { [name]: `${name}\n` }, name)
  }
  const post = async (path: string, data: object = {}) => {
    const answer = await engine.ask(path, { method: 'POST', body: JSON.stringify(data) })
    return [answer.status, await answer.json()]
  }
  const review = (ref: string) => post('/api/review', { ref, repo })
  const list = async () => (await (await engine.ask('/api/sessions')).json()) as ChangesReply
  const files = async (id: string) => {
    const analysis = (await (await engine.ask(`/api/analysis?s=${id}`)).json()) as Analysis
    return analysis.files.map(({ path }) => path)
  }
  return { colleague, repo, push, post, review, list, files, told: await listen(engine.ask) }
}

/** Returns a list that grows with each review event, as "label state: details". */
async function listen(ask: (path: string, init?: RequestInit) => Promise<Response>): Promise<string[]> {
  const stop = new AbortController()
  onTestFinished(() => stop.abort())
  const { body } = await ask('/api/events', { signal: stop.signal })
  const told: string[] = []
  const read = async () => {
    let text = ''
    for await (const chunk of body!.pipeThrough(new TextDecoderStream())) {
      text += chunk
      const events = text.split('\n\n')
      text = events.pop()!
      for (const event of events) {
        if (!event.startsWith('event: review\n')) continue
        const { state, label, ...more } = JSON.parse(event.slice(event.indexOf('data: ') + 6)) as ReviewEvent
        told.push(`${label} ${state}: ${Object.values(more)}`)
      }
    }
  }
  read().catch(() => {})
  return told
}

const soon = (check: () => void | Promise<void>) => vi.waitFor(check, { timeout: 30_000, interval: 20 })

test('reviews a branch without touching unfinished work, updates the review after a push, and removes it', async () => {
  const { repo, push, post, review, list, files, told } = await start()
  push('pay', 'pay.txt')
  const before = runGit(repo, 'status', '--porcelain')
  expect(await review(' pay ')).toEqual([202, { ok: true }])
  expect((await review('pay'))[0]).toBe(409)
  expect((await list()).pending).toMatchObject([{ label: 'pay' }])
  await soon(() => expect(told.at(-1)).toMatch(/^pay ready: /))
  const id = told.at(-1)!.split(': ')[1]!
  expect(told.slice(0, -1)).toEqual(['fetching', 'checking out', 'analyzing'].map((stage) => `pay progress: ${stage}`))
  expect(await list()).toMatchObject({ pending: [] })
  expect((await list()).sessions.find((change) => change.id === id)).toMatchObject({
    branch: 'pay',
    agent: 'Review',
    repoPath: repo,
    ahead: 1,
    review: { input: 'pay' },
  })
  expect(await files(id)).toEqual(['pay.txt'])

  push('pay', 'more.txt')
  told.length = 0
  expect(await post(`/api/review/refresh?s=${id}`)).toEqual([202, { ok: true }])
  await soon(() => expect(told.at(-1)).toBe(`pay ready: ${id}`))
  expect(await files(id)).toEqual(['more.txt', 'pay.txt'])

  await post(`/api/review/refresh?s=${id}`)
  expect(await post(`/api/review/remove?s=${id}`)).toEqual([200, { ok: true }])
  expect([told.at(-1), (await list()).pending]).toEqual(['pay failed: Cancelled', []])
  expect((await list()).sessions.map(({ path }) => path)).toEqual([repo])
  expect((await listWorktrees(repo)).length).toBe(1)
  expect(runGit(repo, 'status', '--porcelain')).toBe(before)
})

test('cancels an import and removes its checkout, but not that of an older review', async () => {
  const { repo, push, post, review, told, list } = await start()
  push('pay', 'pay.txt')
  const folder = home('reviews', repo.split('/').at(-1)!, 'pay')
  await review('pay')
  expect(await post('/api/review/cancel', { ref: 'pay' })).toEqual([200, { ok: true }])
  expect((await list()).pending).toEqual([])
  await soon(() => expect(told.at(-1)).toBe('pay failed: Cancelled'))
  await soon(async () => expect([existsSync(folder), (await listWorktrees(repo)).length]).toEqual([false, 1]))

  await review('pay')
  await soon(() => expect(told.at(-1)).toMatch(/^pay ready: /))
  writeFiles(folder, { '.quillmap/comments.json': '[]' })
  await review('origin/pay')
  await soon(() => expect(told.at(-1)).toBe('origin/pay progress: analyzing'))
  await post('/api/review/cancel', { ref: 'origin/pay' })
  await soon(() => expect(told.at(-1)).toBe('origin/pay failed: Cancelled'))
  expect(existsSync(join(folder, '.quillmap/comments.json'))).toBe(true)
})

test('says why there is nothing to review', async () => {
  const { colleague, repo, post, review, told, list } = await start()
  runGit(colleague, 'branch', 'same')
  await review('same')
  const nothing = 'same failed: Nothing to review: same has no changes against main.'
  await soon(() => expect(told.at(-1)).toBe(nothing))
  expect((await listWorktrees(repo)).length).toBe(1)
  await review('--all')
  const refused = `--all failed: "--all" doesn't look like a branch name, PR number or PR URL.`
  await soon(() => expect(told.at(-1)).toBe(refused))

  const own = await vi.waitUntil(
    async () => (await list()).sessions.find((change) => change.repoPath === repo && change.version),
    30_000,
  )
  const errors = [
    await post('/api/review'),
    await post('/api/review', { ref: 'x', repo: '/elsewhere' }),
    await post('/api/review', { ref: 'https://github.com/Ada/app/pull/1', repo }),
    await post('/api/review/cancel', { ref: 'x' }),
    await post('/api/review/cancel'),
    await post(`/api/review/remove?s=${own.id}`),
  ]
  expect(errors).toEqual([
    [400, { error: 'Give a branch name, PR number or PR URL.' }],
    [400, { error: 'Unknown repository.' }],
    [400, { error: "That PR is in ada/app, which Quillo isn't watching. Add it as a project first." }],
    [404, { error: 'No review of x in progress.' }],
    [404, { error: 'No review of that in progress.' }],
    [400, { error: 'Not a review.' }],
  ])
})
