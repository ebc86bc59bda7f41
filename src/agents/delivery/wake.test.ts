import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import type { WakeableKind } from '../../../common/agent-kinds.ts'
import type { AgentRunEvent } from '../../../common/records/agent-events.ts'
import type { AgentKind, AgentSession } from '../../../common/records/agents.ts'
import { type PlayedAgents, playAgents, REFUSALS } from '../../../test/support/agents/agents.ts'
import { playCodexApp } from '../../../test/support/agents/codex-app.ts'
import { scratchFolder, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { trackWork } from '../../../test/support/tracked-work.ts'
import { noteChanges } from '../../comments/answer-changes.ts'
import { readComments } from '../../comments/comment-file.ts'
import { add, claim, reply } from '../../comments/comments.ts'
import { createWorktreeRuns } from '../runs/worktree-runs.ts'
import type { StoredConversation } from '../transcripts/transcripts.ts'
import { createAgentActivity } from './activity.ts'
import { createClaims } from './claims.ts'
import { createHeldSends } from './held-sends.ts'
import { createNewConversations } from './new-conversation.ts'
import { runOwnCommand } from './own-command.ts'
import { createRecipients } from './recipients.ts'
import { createWake } from './wake.ts'

const onDisk = vi.hoisted(() => ({ latest: undefined as StoredConversation | undefined, transcript: 'none' }))
vi.mock('../transcripts/transcripts.ts', () => ({
  transcriptOf: ({ sessionId }: AgentSession) => (sessionId === 'helper' ? undefined : onDisk.transcript),
  latestConversation: () => onDisk.latest,
}))

const disk = vi.hoisted(() => ({ isFull: false }))
vi.mock('../../base/files/whole-file.ts', async (original) => {
  const { writeWhole } = await original<typeof import('../../base/files/whole-file.ts')>()
  const write: typeof writeWhole = (...args) => {
    if (disk.isFull) throw new Error('no space left')
    writeWhole(...args)
  }
  return { writeWhole: write }
})

let agents: PlayedAgents
beforeEach(() => {
  agents = playAgents()
  onDisk.latest = undefined
  onDisk.transcript = 'none'
  disk.isFull = false
})

/** Creates a worktree with edits, and records all events. */
async function setUp({ pickupMs }: { pickupMs?: number } = {}) {
  const path = scratchRepo({ 'a.txt': 'a\n' })
  writeFiles(path, { 'a.txt': 'b\n' })
  const tracker = await trackWork(path)
  const [change] = [...tracker.changes.values()]
  const events: AgentRunEvent[] = []
  const host = {
    tracker,
    persist: true,
    usage: { capture: vi.fn() },
    send: (name: string, data: unknown) => void (name === 'agent' && events.push(data as AgentRunEvent)),
  }
  const runs = createWorktreeRuns(host)
  const claims = createClaims(host, runs)
  const recipients = createRecipients(host)
  const held = createHeldSends()
  const sendSoon = vi.fn()
  const attach = (kind: AgentKind, sessionId: string, event: 'stop' | 'edit' = 'stop') =>
    tracker.agentEvent({ kind, sessionId, cwd: path, event })!.agent
  /** Returns the end of the nth run's log. */
  const ended = (nth = 1) =>
    vi.waitFor(() => {
      const over = events.filter(({ state }) => state !== 'running')
      expect(over.length).toBeGreaterThanOrEqual(nth)
      return over[nth - 1]!
    }, 30_000)
  return {
    path,
    tracker,
    change: change!,
    sendSoon,
    attach,
    ended,
    runs,
    ...runs,
    ...claims,
    ...recipients,
    ...held,
    ...createNewConversations({ host, runs, claims, sendSoon }),
    wake: createWake({ host, runs, claims, recipients, activity: createAgentActivity(host), held, pickupMs }),
  }
}

const waitingTexts = (path: string) =>
  readComments(path)
    .filter(({ delivered }) => !delivered)
    .map(({ text }) => text)

test.each<[WakeableKind, string[]]>([
  ['claude', ['-p', expect.stringContaining('Rename it'), '--resume', 'one']],
  ['codex', ['exec', 'resume', '-c', 'sandbox_mode="workspace-write"', 'one', expect.stringContaining('Rename it')]],
])('%s resumes its conversation, and the files changed by its answer are stored', async (kind, args) => {
  const { path, change, attach, wake, ended } = await setUp()
  const target = attach(kind, 'one')
  expect(await wake(change, target, 'sent now')).toEqual({ error: 'No comments are waiting for this agent.' })
  const { id } = add(path, { text: 'Rename it' })
  add(path, { text: 'Not for you', to: 'claude:two' })
  expect(await wake(change, target, 'sent now')).toEqual({ count: 1 })
  expect(await ended()).toMatchObject({
    state: 'done',
    code: 0,
    tail: expect.stringMatching(/^\$ (claude -p|codex exec) /),
  })
  const [call] = agents.calls()
  expect(call).toMatchObject({ agent: kind, cwd: path, resume: '1' })
  expect(call?.args.slice(0, args.length)).toEqual(args)
  // It may not use that browser in the background.
  expect(call?.args.join()).not.toContain('quillmap-browser')
  expect(waitingTexts(path)).toEqual(['Not for you'])

  writeFiles(path, { 'a.txt': 'b\nc\n', 'new é.txt': 'n\n' })
  reply(path, id, { by: 'agent', text: 'Done' })
  await noteChanges(path, 'HEAD')
  const [comment] = readComments(path)
  const changes = [
    { file: 'a.txt', added: 1, removed: 0 },
    { file: 'new é.txt', added: 1, removed: 0 },
  ]
  expect(comment?.turns).toMatchObject([{ text: 'Done', changes, span: { from: { 'new é.txt': '' } } }])
  await noteChanges(path, 'HEAD')
  expect(readComments(path)[0]).toEqual(comment)
})

test('sends comments about earlier work only on request', async () => {
  const { path, change, attach, wake, ended } = await setUp()
  const target = attach('claude', 'one')
  const old = add(path, { text: 'Old' })
  await vi.waitFor(() => expect(Date.now()).toBeGreaterThan(Date.parse(old.createdAt)))
  change.startedAt = Date.now()
  add(path, { text: 'New' })
  expect(await wake(change, target, 'sent automatically')).toEqual({ count: 1 })
  await ended()
  expect(waitingTexts(path)).toEqual(['Old'])
  expect(await wake(change, target, 'sent now')).toEqual({ count: 1 })
  await ended(2)
})

test('sends no more comments at a time than fit into a command', async () => {
  const { path, change, attach, wake, ended, startConversation } = await setUp()
  const target = attach('claude', 'one')
  for (let nth = 0; nth < 3; nth++) add(path, { text: `${nth}${'x'.repeat(50_000)}` })
  expect(await wake(change, target, 'sent now')).toEqual({ count: 2 })
  expect(await ended()).toMatchObject({ state: 'done' })
  expect(waitingTexts(path)).toEqual([expect.stringMatching(/^2/)])
  for (let nth = 3; nth < 5; nth++) add(path, { text: `${nth}${'x'.repeat(50_000)}` })
  expect(await startConversation(change, 'claude')).toEqual({ count: 2 })
  expect(await ended(2)).toMatchObject({ state: 'done' })
})

test('releases all comments of a failed run, and holds them', async () => {
  const { path, tracker, change, isBusy, heldAt, sendFailure, attach, wake, ended } = await setUp()
  const target = attach('claude', 'one')
  agents.plays('claude', [{ interrupt: true }, { print: 'API Error: overloaded\n' }, { exit: 1 }])
  const earlier = add(path, { text: 'Left unanswered earlier' })
  claim(path, target, 'end of step')
  await vi.waitFor(() => expect(Date.now()).toBeGreaterThan(Date.parse(earlier.createdAt) + 1))
  add(path, { text: 'First' })
  await wake(change, target, 'sent automatically')
  await vi.waitFor(() => expect(agents.calls()).toHaveLength(1), 30_000)
  const late = add(path, { text: 'Second' })
  claim(path, attach('claude', 'one', 'edit'), 'while working')
  agents.interrupt()
  expect(await ended()).toMatchObject({ state: 'failed', code: 1, error: 'API Error: overloaded' })
  expect(waitingTexts(path)).toEqual(['First', 'Second'])
  expect(heldAt(change.id)).toBe(Date.parse(late.createdAt))
  expect(sendFailure(change.id)).toBe('API Error: overloaded')
  expect(isBusy(change.id)).toBe(false)
  // Otherwise the user couldn't send them by hand either.
  expect(tracker.agents.in(change.id)).toMatchObject([{ state: 'idle' }])
})

test('ends a failed run even if the disk is full, and releases its comments later', async () => {
  const { path, change, isBusy, attach, wake, ended, retryUnclaiming } = await setUp()
  agents.plays('claude', [{ interrupt: true }, { exit: 1 }])
  add(path, { text: 'Fix it' })
  await wake(change, attach('claude', 'one'), 'sent now')
  await vi.waitFor(() => expect(agents.calls()).toHaveLength(1), 30_000)
  disk.isFull = true
  agents.interrupt()
  expect(await ended()).toMatchObject({ state: 'failed', error: 'exit 1' })
  retryUnclaiming()
  expect(waitingTexts(path)).toEqual([])
  disk.isFull = false
  retryUnclaiming()
  expect(waitingTexts(path)).toEqual(['Fix it'])
  expect(isBusy(change.id)).toBe(false)
})

test('leaves comments to the next hook if the user has just written to the agent', async () => {
  const { path, change, attach, wake, ended } = await setUp()
  const target = attach('claude', 'one')
  add(path, { text: 'Fix it' })
  const sent = wake(change, target, 'sent automatically')
  attach('claude', 'one', 'edit')
  expect(await sent).toEqual({ count: 1 })
  expect(await ended()).toMatchObject({ state: 'done', note: 'Claude Code gets it at its next step' })
  expect([agents.calls(), waitingTexts(path)]).toEqual([[], ['Fix it']])
})

test('sends a conversation the comments of one worktree at a time', async () => {
  const { path, change, attach, wake, ended } = await setUp()
  const other = { ...change, id: 'other', path: scratchRepo({}) }
  const target = attach('claude', 'one')
  agents.plays('claude', [{ interrupt: true }])
  for (const worktree of [path, other.path]) add(worktree, { text: 'Fix it' })
  const first = wake(change, target, 'sent now')
  expect(await wake(other, target, 'sent now')).toEqual({ error: expect.stringContaining('already') })
  expect(await first).toEqual({ count: 1 })
  await vi.waitFor(() => expect(agents.calls()).toHaveLength(1), 30_000)
  agents.interrupt()
  await ended()
  agents.plays('claude', [])
  expect(await wake(other, target, 'sent now')).toEqual({ count: 1 })
  await ended(2)
})

test('interrupts a run once for an urgent comment, and then sends that first', async () => {
  const { path, change, attach, wake, interrupt, ended } = await setUp()
  agents.plays('claude', [{ interrupt: true }, { exit: 130 }])
  add(path, { text: 'Later' })
  await wake(change, attach('claude', 'one'), 'sent automatically')
  await vi.waitFor(() => expect(agents.calls()).toHaveLength(1), 30_000)
  agents.plays('claude', [])
  add(path, { text: 'Now', urgent: true })
  interrupt(change.id)
  interrupt(change.id)
  expect(await ended()).toMatchObject({ state: 'done', note: 'Interrupted Claude Code for a do-this-first comment' })
  expect(await ended(2)).toMatchObject({ state: 'done', code: 0 })
  const [first, second] = agents.calls()
  expect(first?.signals).toEqual(['SIGINT'])
  expect(second?.args[1]).toMatch(/Now.*Later/s)
})

test.each(['codex:two', undefined])(
  'after an interrupt, sends an urgent comment for %s to its own agent',
  async (to) => {
    const { path, tracker, change, attach, wake, interrupt, ended } = await setUp()
    agents.plays('claude', [{ interrupt: true }, { exit: 130 }])
    tracker.agentEvent({ kind: 'codex', sessionId: 'two', cwd: path, event: 'edit', edited: path })
    attach('codex', 'two')
    add(path, { text: 'Later', to: 'claude:one' })
    await wake(change, attach('claude', 'one'), 'sent automatically')
    await vi.waitFor(() => expect(agents.calls()).toHaveLength(1), 30_000)
    add(path, { text: 'Now', urgent: true, to })
    interrupt(change.id)
    await ended(2)
    expect(agents.calls().map(({ agent }) => agent)).toEqual(['claude', 'codex'])
    expect(waitingTexts(path)).toEqual(['Later'])
  },
)

test('sends to the Codex app if it has the conversation open, and tries it first from then on', async () => {
  const { path, change, attach, wake, ended } = await setUp()
  const app = await playCodexApp()
  const target = attach('codex', 'one')
  agents.plays('codex exec resume', REFUSALS.codexIsOpen)
  for (const nth of [1, 2]) {
    add(path, { text: 'Fix it' })
    await wake(change, target, 'sent now')
    expect(await ended(nth)).toMatchObject({ state: 'done', code: 0, note: 'Sent to Codex in the Codex app' })
  }
  expect(agents.calls()).toHaveLength(1)
  expect(app.frames.filter(({ method }) => method === 'thread-follower-start-turn')).toHaveLength(2)
})

test("after the user has stopped a turn in Codex's terminal, resumes it there immediately", async () => {
  const { path, change, attach, wake, ended } = await setUp()
  const folder = scratchFolder()
  onDisk.transcript = join(folder, 'one.jsonl')
  writeFiles(folder, { 'one.jsonl': '{"type":"event_msg","payload":{"type":"turn_aborted"}}\n' })
  agents.plays('codex exec resume', REFUSALS.codexIsOpen)
  agents.plays('codex exec resume --remote', [])
  add(path, { text: 'Fix it' })
  await wake(change, attach('codex', 'one'), 'sent automatically')
  expect(await ended()).toMatchObject({ state: 'done', code: 0 })
  // Codex wouldn't start on a queued message.
  expect(agents.calls().map(({ args }) => args[2])).toEqual(['-c', '--remote'])
  expect(waitingTexts(path)).toEqual([])
})

test('retries once if Codex never starts on a queued message, then holds the comments', async () => {
  const { path, change, isSendHeld, attach, wake, ended } = await setUp({ pickupMs: 300 })
  agents.plays('codex exec resume', REFUSALS.codexIsOpen)
  add(path, { text: 'Fix it' })
  await wake(change, attach('codex', 'one'), 'sent automatically')
  expect(await ended()).toMatchObject({ state: 'done', note: 'Queued for Codex' })
  expect(await ended(2)).toMatchObject({
    state: 'failed',
    error: "the Codex app isn't running, and Codex's queue already has it without running it",
  })
  expect(agents.calls().map(({ args }) => args[0])).toEqual(['exec', 'queue', 'exec'])
  expect(waitingTexts(path)).toEqual(['Fix it'])
  expect(isSendHeld(change.id)).toBe(true)
})

test("sends the comments of a conversation that isn't stored to the next one in the worktree", async () => {
  const { path, tracker, change, attach, wake, ended, bestRecipient } = await setUp()
  agents.plays('claude', REFUSALS.claudeHasNone)
  const other = attach('codex', 'other')
  await sleep(5)
  const gone = attach('claude', 'gone')
  expect(bestRecipient(change)?.key).toBe(gone.key)
  add(path, { text: 'Fix it', to: gone.key })
  await wake(change, gone, 'sent now')
  expect(await ended()).toMatchObject({ state: 'done', code: 0 })
  expect(readComments(path)[0]?.delivered).toMatchObject({ to: other.key, via: 'sent now' })

  // The next choice is the latest stored conversation, unless it is lost too.
  tracker.agents.forget(other.key)
  onDisk.latest = { kind: 'claude', sessionId: 'gone', at: 0 }
  add(path, { text: 'Another' })
  await wake(change, attach('claude', 'third'), 'sent now')
  expect(await ended(2)).toMatchObject({ state: 'failed', error: expect.stringContaining('kept no conversation') })
  expect(waitingTexts(path)).toEqual(['Another'])
})

test('starts a new conversation with the waiting comments, and then sends those written meanwhile', async () => {
  const { path, tracker, change, sendSoon, startConversation, startedIn, ended } = await setUp()
  expect(await startConversation(change, 'codex')).toEqual({ error: 'Nothing is waiting to send.' })
  agents.plays('codex exec', [{ interrupt: true }])
  add(path, { text: 'Fix it', to: 'new:codex' })
  const started = startConversation(change, 'codex')
  expect(await startConversation(change, 'claude')).toEqual({ error: 'An agent is already running for this worktree.' })
  expect(await started).toEqual({ count: 1 })
  expect(startedIn(change.id)).toBe('codex')
  await vi.waitFor(() => expect(agents.calls()).toHaveLength(1), 30_000)
  add(path, { text: 'And this', to: 'new:codex' })
  onDisk.latest = { kind: 'codex', sessionId: 'fresh', at: Date.now() }
  agents.interrupt()
  expect(await ended()).toMatchObject({ state: 'done', note: 'Codex answered in a new conversation' })
  expect(tracker.agents.in(change.id)).toMatchObject([{ key: 'codex:fresh', state: 'idle' }])
  expect(readComments(path).map(({ to }) => to)).toEqual(['new:codex', undefined])
  expect(sendSoon).toHaveBeenCalledOnce()
  expect(startedIn(change.id)).toBeUndefined()
})

test('releases the comments of a new conversation that failed', async () => {
  const { path, change, startConversation, ended } = await setUp()
  agents.plays('claude', [{ print: 'Error: not signed in\n' }, { exit: 1 }])
  add(path, { text: 'Fix it' })
  expect(await startConversation(change, 'claude')).toEqual({ count: 1 })
  expect(await ended()).toMatchObject({ state: 'failed', error: 'Error: not signed in' })
  expect(waitingTexts(path)).toEqual(['Fix it'])
})

test("passes the open comments to the user's own command on its input", async () => {
  const { path, change, runs, ended } = await setUp()
  add(path, { text: 'Fix it' })
  runOwnCommand(runs, change, 'cat; exit 3')
  const end = await ended()
  expect(end).toEqual({ session: change.id, state: 'failed', code: 3, tail: expect.stringContaining('Fix it') })
  expect(end.tail).toMatch(/^\$ cat; exit 3\n/)
})

test('offers only conversations that can receive comments, and releases comments for others', async () => {
  const { path, change, attach, isListed, bestRecipient, readdressGone } = await setUp()
  const helper = attach('codex', 'helper')
  const cursor = attach('cursor', 'one')
  expect([helper, { ...helper, state: 'working' as const }, cursor, { ...cursor, lastSeen: 0 }].map(isListed)).toEqual([
    false,
    true,
    true,
    false,
  ])
  expect(bestRecipient(change)).toBeUndefined()
  for (const to of [helper.key, cursor.key, 'new:claude']) add(path, { text: 'Fix it', to })
  expect(readdressGone(change)).toBe(1)
  expect(readComments(path).map(({ to }) => to)).toEqual([undefined, cursor.key, 'new:claude'])
})
