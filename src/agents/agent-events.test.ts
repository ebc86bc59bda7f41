import { expect, test, vi } from 'vitest'
import type { AgentEvent } from '../../common/records/agent-events.ts'
import { storeTranscript } from '../../test/support/agents/agents.ts'
import { scratchRepo, scratchWorktree, writeFiles } from '../../test/support/scratch.ts'
import { trackWork } from '../../test/support/tracked-work.ts'
import { sessionId } from '../base/session-id.ts'
import { createAgentHomes } from '../browser/agent-homes.ts'
import { readComments } from '../comments/comment-file.ts'
import { add } from '../comments/comments.ts'
import { createAgentEvents, readEvent } from './agent-events.ts'
import { connectBrowser } from './connect/connect-browser.ts'
import { createClaims } from './delivery/claims.ts'
import { createTargets } from './delivery/targets.ts'
import { createWorktreeRuns } from './runs/worktree-runs.ts'

const REPORT = { kind: 'claude', sessionId: 'one', cwd: '/work', event: 'stop', deadline: 5 }

test.each([
  [{ kind: 'other' }],
  [{ sessionId: '--help' }],
  [{ sessionId: 'a b' }],
  [{ sessionId: 'a'.repeat(129) }],
  [{ cwd: 'work' }],
  [{ event: 'pause' }],
])('a report with %o is none', (wrong) => {
  expect(readEvent({ ...REPORT, ...wrong })).toBeUndefined()
})

test('a report keeps what is of use in it', () => {
  expect(readEvent({ ...REPORT, earlier: ['/a', 'b', 3], deadline: 'soon', home: 'work', transcript: 1 })).toEqual({
    ...REPORT,
    earlier: ['/a'],
    deadline: Number.POSITIVE_INFINITY,
  })
})

/** Two worktrees with work in them, and an engine that hears of agents there. */
async function setUp() {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  const task = scratchWorktree(repo)
  for (const path of [repo, task]) writeFiles(path, { 'a.txt': 'b\n' })
  const ws = await trackWork(repo)
  const host = { ws, persist: false, usage: { capture: vi.fn() }, send: vi.fn() }
  const { workDir, noteWorkDir } = createAgentHomes(false)
  const [readdressGone, stepEnded] = [vi.fn(), vi.fn()]
  const { takeEvent, endAnswer } = createAgentEvents({
    host,
    claims: createClaims(host, createWorktreeRuns(host)),
    targets: { ...createTargets(host), readdressGone },
    importShown: vi.fn(),
    stepEnded,
    noteWorkDir,
  })
  const hear = (event: Partial<AgentEvent>, isListening = true) =>
    takeEvent(readEvent({ ...REPORT, cwd: repo, deadline: Date.now() + 4000, ...event })!, isListening)
  return { repo, task, ws, workDir, readdressGone, stepEnded, hear, endAnswer }
}

test('an agent that went on to another worktree gets the comments on both in one answer', async () => {
  const { repo, task, workDir, stepEnded, hear, endAnswer } = await setUp()
  storeTranscript('codex', 'one', { worktree: repo })
  const [here, there] = [add(task, { text: 'Here' }), add(repo, { text: 'There' })]
  const { reply, given } = hear({ kind: 'codex', cwd: task, earlier: [repo], home: repo })
  expect(reply.count).toBe(2)
  expect(reply.prompt).toMatch(new RegExp(`\\[${here.id}\\][^]*earlier work in ${repo} [^]*\\[${there.id}\\]`))
  expect(reply.prompt).toContain(`resolve <id> "${repo}" --note`)
  expect(workDir(repo)).toBe(task)
  expect(stepEnded).toHaveBeenCalledOnce()

  await endAnswer(given.slice(0, 1), true)
  expect(readComments(task)[0]).toMatchObject({ delivered: { via: 'end of step' }, baseline: { 'a.txt': /./ } })
  // The hook was gone before it could read the answer.
  await endAnswer(given.slice(1), false)
  expect(readComments(repo)[0]?.delivered).toBeUndefined()
})

test("an agent that went on leaves what is for anybody to the worktree's own, and takes what is meant for it", async () => {
  const { repo, task, hear } = await setUp()
  for (const id of ['gone', 'here']) storeTranscript('claude', id, { worktree: repo })
  hear({ event: 'edit', sessionId: 'gone' })
  hear({ event: 'edit', sessionId: 'here' })
  const [own, any] = [add(repo, { text: 'Yours', to: 'claude:gone' }), add(repo, { text: "Anybody's" })]
  expect(hear({ cwd: task, sessionId: 'gone' }).reply).toMatchObject({
    count: 1,
    prompt: expect.stringContaining(own.id),
  })
  expect(hear({ sessionId: 'here' }).reply).toMatchObject({ count: 1, prompt: expect.stringContaining(any.id) })
})

test('comments wait for an agent that can take them, and still listens', async () => {
  const { repo, hear } = await setUp()
  add(repo, { text: 'Fix it' })
  expect(hear({ kind: 'claude', event: 'stop' }).reply).toEqual({})
  storeTranscript('claude', 'one', { worktree: repo })
  expect(hear({ event: 'start' }).reply).toEqual({})
  expect(hear({ event: 'stop', deadline: Date.now() + 200 }).reply).toEqual({})
  expect(hear({ event: 'stop' }, false).reply).toEqual({})
  expect(hear({ kind: 'cursor', event: 'prompt' }).reply).toEqual({})
  expect(hear({ kind: 'cursor', event: 'edit' }).reply).toEqual({})
  expect(hear({ kind: 'cursor', event: 'stop' }).reply.count).toBe(1)
})

test('a helper that stores no conversation is forgotten, and its comments find another agent', async () => {
  const { repo, ws, readdressGone, hear } = await setUp()
  const agents = () => ws.agentsIn(sessionId(repo)).map(({ key }) => key)
  hear({ kind: 'codex', event: 'edit' })
  expect(agents()).toEqual(['codex:one'])
  hear({ kind: 'codex', event: 'stop', transcript: null })
  expect(agents()).toEqual([])
  expect(readdressGone).toHaveBeenCalledTimes(2)
})

test('an agent with the browser tool is told of the browser once', async () => {
  const { repo, hear } = await setUp()
  await connectBrowser('codex', 9333)
  storeTranscript('codex', 'one', { worktree: repo })
  const prompt = { kind: 'codex', event: 'prompt' } as const
  expect(hear(prompt).reply).toEqual({ prompt: expect.stringContaining('quillmap-browser'), count: 0 })
  expect(hear(prompt).reply).toEqual({})
})
