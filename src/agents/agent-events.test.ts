import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { AgentEvent } from '../../common/records/agent-events.ts'
import { openInClaude, storeTranscript } from '../../test/support/agents/agents.ts'
import { runGit, scratchRepo, scratchWorktree, writeFiles } from '../../test/support/scratch.ts'
import { trackWork } from '../../test/support/tracked-work.ts'
import { changeIdOf } from '../base/change-id.ts'
import { createAgentHomes } from '../browser/agent-homes.ts'
import { readComments } from '../comments/comment-file.ts'
import { add, answer, ask, claim, update } from '../comments/comments.ts'
import { createAgentEvents } from './agent-events.ts'
import { connectBrowser } from './connect/connect-browser.ts'
import { createClaims } from './delivery/claims.ts'
import { createRecipients } from './delivery/recipients.ts'
import { readEvent } from './read-event.ts'
import { createWorktreeRuns } from './runs/worktree-runs.ts'

const REPORT = { kind: 'claude', sessionId: 'one', cwd: '/work', event: 'stop', deadline: 5 }

test.each([
  [{ kind: 'other' }],
  [{ sessionId: '--help' }],
  [{ sessionId: 'a b' }],
  [{ sessionId: 'a'.repeat(129) }],
  [{ cwd: 'work' }],
  [{ event: 'pause' }],
])('ignores an event with %o', (wrong) => {
  expect(readEvent({ ...REPORT, ...wrong })).toBeUndefined()
})

test('keeps only the valid members of an event', () => {
  expect(readEvent({ ...REPORT, earlier: ['/a', 'b', 3], deadline: 'soon', home: 'work', transcript: 1 })).toEqual({
    ...REPORT,
    earlier: ['/a'],
    deadline: Number.POSITIVE_INFINITY,
  })
})

/** Creates two worktrees with edits, and an engine that receives the events of agents there. */
async function setUp() {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  const task = scratchWorktree(repo)
  for (const path of [repo, task]) writeFiles(path, { 'a.txt': 'b\n' })
  const tracker = await trackWork(repo)
  const host = { tracker, persist: false, usage: { capture: vi.fn() }, send: vi.fn() }
  const { workDir, noteWorkDir } = createAgentHomes(false)
  const [readdressGone, stepEnded] = [vi.fn(), vi.fn()]
  const occupied = new Set<string>()
  const claims = createClaims(host, createWorktreeRuns(host))
  const create = () =>
    createAgentEvents({
      host,
      runs: { isBusy: (id) => occupied.has(id) },
      claims,
      recipients: { ...createRecipients(host), readdressGone },
      importShown: vi.fn(),
      stepEnded,
      noteWorkDir,
    })
  let events = create()
  const restart = () => {
    events = create()
  }
  const endAnswer: typeof events.endAnswer = (...answer) => events.endAnswer(...answer)
  const hear = (event: Partial<AgentEvent>, isListening = true) =>
    events.takeEvent(readEvent({ ...REPORT, cwd: repo, deadline: Date.now() + 4000, ...event })!, isListening)
  return { repo, task, tracker, claims, occupied, workDir, readdressGone, stepEnded, hear, endAnswer, restart }
}

test('answers an agent that has moved to another worktree with the comments on both', async () => {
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
  // The hook ended before it could read the answer.
  await endAnswer(given.slice(1), false)
  expect(readComments(repo)[0]?.delivered).toBeUndefined()
})

test('gives an agent that has left a worktree only the comments addressed to it', async () => {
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

test('gives comments to the conversation that has made the change, not to one that only reads it', async () => {
  const { repo, task, tracker, hear } = await setUp()
  const talk = (kind: 'claude' | 'codex', sessionId: string) => {
    return { kind, sessionId, transcript: storeTranscript(kind, sessionId, { worktree: repo }) }
  }
  const [maker, reader] = [talk('claude', 'maker'), talk('codex', 'reader')]
  // From the main folder, it edits the worktree of its task.
  hear({ ...maker, event: 'edit', edited: task })
  hear({ ...reader, event: 'edit', cwd: task })
  const [open, picked] = [add(task, { text: 'Why?' }), add(task, { text: 'And you?', to: 'codex:reader' })]
  expect(hear({ ...reader, cwd: task }).reply).toMatchObject({ count: 1, prompt: expect.stringContaining(picked.id) })
  expect(hear({ ...maker, earlier: [task] }).reply).toMatchObject({
    count: 1,
    prompt: expect.stringContaining(open.id),
  })
  expect(tracker.get(changeIdOf(task))?.agent).toBe('Claude Code')
})

test('claims comments only if the agent can receive them with this event and in time', async () => {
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

test('gives an agent the comments written in its turn, even if it has ended the change, but no earlier ones', async () => {
  const { repo, tracker, hear } = await setUp()
  storeTranscript('claude', 'one', { worktree: repo })
  add(repo, { text: 'Fix it' })
  await sleep(5)
  hear({ event: 'prompt', sessionId: 'one' }, false)
  const { id } = add(repo, { text: 'And the documentation?' })
  runGit(repo, 'commit', '-qam', 'Done')
  await tracker.tick()
  expect(tracker.get(changeIdOf(repo))?.active).toBe(false)
  expect(hear({ event: 'stop' }).reply).toMatchObject({ count: 1, prompt: expect.stringContaining(id) })
})

test('gives no earlier comments to an agent that starts right after a switch to another branch', async () => {
  const { repo, tracker, hear } = await setUp()
  storeTranscript('claude', 'one', { worktree: repo })
  add(repo, { text: 'Fix it' })
  await sleep(5)
  runGit(repo, 'checkout', '--quiet', '-b', 'next')
  expect(hear({ event: 'prompt' }).reply).toEqual({})
  // The next analysis finds the same work there.
  await tracker.whenAnalyzed(changeIdOf(repo))
  expect(hear({ event: 'edit' }).reply.count).toBe(1)
})

test('a conversation receives the comments on a worktree where its subagent has worked', async () => {
  const { repo, task, tracker, hear, restart } = await setUp()
  const transcript = storeTranscript('claude', 'one', { worktree: repo })
  hear({ event: 'prompt', transcript })
  hear({ event: 'edit', transcript, byHelper: true, cwd: task })
  expect(tracker.agents.in(changeIdOf(task))).toMatchObject([{ key: 'claude:one', state: 'working', elsewhere: repo }])
  restart()
  hear({ event: 'edit', transcript })
  const { id } = add(task, { text: 'Why?' })
  expect(hear({ event: 'prompt', transcript }).reply.prompt).toMatch(
    new RegExp(`earlier work in ${task} [^]*\\[${id}\\]`),
  )
})

test('gives a one-off conversation no comments until it edits a file', async () => {
  const { repo, hear } = await setUp()
  const asked = (sessionId: string) => {
    return { sessionId, isAside: true, transcript: storeTranscript('claude', sessionId, { worktree: repo }) } as const
  }
  add(repo, { text: 'Fix it' })
  for (const event of ['prompt', 'edit', 'stop'] as const) expect(hear({ ...asked('one'), event }).reply).toEqual({})
  // The change may belong to the first conversation.
  expect(hear({ ...asked('two'), event: 'prompt' }).reply).toEqual({})
  expect(hear({ ...asked('one'), edited: repo, event: 'edit' }).reply.count).toBe(1)
})

test('an agent is working if comments make it continue, or if its subagents are running', async () => {
  const { repo, tracker, hear, endAnswer } = await setUp()
  storeTranscript('claude', 'one', { worktree: repo })
  const state = () => tracker.agents.in(changeIdOf(repo))[0]?.state
  hear({ event: 'stop' })
  expect(state()).toBe('idle')
  hear({ event: 'stop', goesOn: true })
  expect(state()).toBe('working')

  add(repo, { text: 'Fix it' })
  const { given } = hear({ event: 'stop' })
  expect(state()).toBe('working')
  await endAnswer(given, false)
  expect(state()).toBe('idle')
})

test('an agent that works in its terminal stays working when a background run of its conversation ends', async () => {
  const { repo, tracker, hear } = await setUp()
  storeTranscript('claude', 'one', { worktree: repo })
  const stateAfterRun = () => {
    hear({ event: 'stop', isOurs: true })
    return tracker.agents.in(changeIdOf(repo))[0]?.state
  }
  openInClaude('one', 'busy')
  expect(stateAfterRun()).toBe('working')
  openInClaude('one', 'idle')
  expect(stateAfterRun()).toBe('idle')
  // While its hooks run, the background run is busy, too.
  openInClaude('one', 'busy', { entrypoint: 'sdk-cli' })
  expect(stateAfterRun()).toBe('idle')
})

test('a failed background run leaves the comments that the same conversation has received in its terminal', async () => {
  const { repo, claims, hear } = await setUp()
  storeTranscript('claude', 'one', { worktree: repo })
  add(repo, { text: 'Sent' })
  const sent = claim(repo, { key: 'claude:one', name: 'Claude Code' }, 'sent automatically')
  for (const isOurs of [true, false]) {
    add(repo, { text: isOurs ? 'For the run' : 'For the terminal' })
    expect(hear({ event: 'edit', isOurs: isOurs || undefined }).reply.count).toBe(1)
  }
  const released = await claims.unclaimRun(sent, ['claude:one'])
  expect(released.map(({ text }) => text)).toEqual(['Sent', 'For the run'])
})

test('gives nothing to a subagent, and leaves the state of its conversation unchanged', async () => {
  const { repo, tracker, hear } = await setUp()
  storeTranscript('claude', 'one', { worktree: repo })
  hear({ event: 'stop' })
  const known = tracker.agents.in(changeIdOf(repo))
  add(repo, { text: 'Fix it' })
  expect(hear({ event: 'edit', byHelper: true }).reply).toEqual({})
  expect(tracker.agents.in(changeIdOf(repo))).toEqual(known)
})

test('gives a working agent as many comments as it can be shown, and the others later', async () => {
  const { repo, hear } = await setUp()
  storeTranscript('claude', 'one', { worktree: repo })
  const long = 'please look at this again. '.repeat(60)
  const added = Array.from({ length: 12 }, (_, nth) =>
    add(repo, { text: `${nth} ${long}`, urgent: nth === 11 || undefined }),
  )
  const answers = (['edit', 'prompt', 'stop'] as const).map((event) => hear({ event }).reply)
  expect(Math.max(...answers.slice(0, 2).map(({ prompt = '' }) => prompt.length))).toBeLessThanOrEqual(9500)
  const order = answers.flatMap(({ prompt = '' }) => [...prompt.matchAll(/^## \[(\w+)\]/gm)].map(([, id]) => id))
  expect(order).toEqual([added.at(-1), ...added.slice(0, -1)].map((comment) => comment?.id))
})

test('tells a terminal what its conversation is doing in the background, and once what it has done', async () => {
  const { repo, occupied, hear } = await setUp()
  storeTranscript('claude', 'one', { worktree: repo })
  hear({ event: 'stop' })
  const { id } = add(repo, { text: 'Rename it' })
  claim(repo, { key: 'claude:one', name: 'Claude Code' }, 'sent automatically')
  occupied.add(changeIdOf(repo))
  const inProgress = expect.stringMatching(new RegExp(`right now.*\n- ${id}, "Rename it"$`))
  expect(hear({ event: 'prompt' }).reply).toEqual({ count: 0, prompt: inProgress })
  await sleep(5)
  update(repo, id, { status: 'resolved', by: 'agent', note: 'Now it is price' })
  occupied.clear()
  expect(hear({ event: 'prompt', isOurs: true }).reply).toEqual({})
  const done = `- ${id}, "Rename it": done, "Now it is price"`
  expect(hear({ event: 'prompt' }).reply).toEqual({ count: 0, prompt: expect.stringContaining(done) })
  expect(hear({ event: 'prompt' }).reply).toEqual({})
})

test("when a queued message arrives late, names its settled comments and doesn't repeat the others", async () => {
  const { repo, hear } = await setUp()
  storeTranscript('codex', 'one', { worktree: repo })
  const [done, open] = [add(repo, { text: 'Rename it' }), add(repo, { text: 'Explain it' })]
  update(repo, done.id, { status: 'resolved' })
  const { prompt, count } = hear({ kind: 'codex', event: 'prompt', about: [done.id, open.id] }).reply
  expect([prompt, count]).toEqual([expect.stringMatching(`settled.* ${done.id}\\.$`), 1])
  expect(readComments(repo)[1]?.delivered?.via).toBe('next message')
})

test('settles a question that was answered in the terminal before it delivers an answer given here', async () => {
  const { repo, hear } = await setUp()
  storeTranscript('claude', 'one', { worktree: repo })
  const questions = [{ text: 'Which?', options: [] }]
  const { id } = ask(repo, { questions, via: 'claude', callId: 'toolu_1', to: 'claude:one' })
  answer(repo, id, ['A'])
  expect(hear({ event: 'edit', answered: [{ callId: 'toolu_1', text: 'B' }] }).reply).toEqual({})
  expect(readComments(repo)).toMatchObject([{ source: { answered: { text: 'B' } } }])
})

test('forgets a helper that stores no conversation, and releases its comments', async () => {
  const { repo, tracker, readdressGone, hear } = await setUp()
  const agents = () => tracker.agents.in(changeIdOf(repo)).map(({ key }) => key)
  hear({ kind: 'codex', event: 'edit' })
  expect(agents()).toEqual(['codex:one'])
  hear({ kind: 'codex', event: 'stop', transcript: null })
  expect(agents()).toEqual([])
  expect(readdressGone).toHaveBeenCalledTimes(2)
})

test('tells an agent with the browser tool about the browser once', async () => {
  const { repo, hear } = await setUp()
  await connectBrowser('codex', 9333)
  storeTranscript('codex', 'one', { worktree: repo })
  const prompt = { kind: 'codex', event: 'prompt' } as const
  // Background runs may not use it.
  expect(hear({ ...prompt, isOurs: true }).reply).toEqual({})
  expect(hear(prompt).reply).toEqual({ prompt: expect.stringContaining('quillmap-browser'), count: 0 })
  expect(hear(prompt).reply).toEqual({})
})
