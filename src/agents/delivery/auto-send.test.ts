import { uptime } from 'node:os'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { AgentKind } from '../../../common/records/agents.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { openInClaude, storeTranscript } from '../../../test/support/agents/agents.ts'
import { scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { trackWork } from '../../../test/support/tracked-work.ts'
import { changeIdOf } from '../../base/change-id.ts'
import { add, claim } from '../../comments/comments.ts'
import { createAgentActivity } from './activity.ts'
import { createAutoSend, nextStep } from './auto-send.ts'
import { createHeldSends, type SendStep } from './held-sends.ts'
import { createRecipients } from './recipients.ts'

const NOW = Date.now()
const MINUTE = 60_000
const id = (nth: number) => `0199a5c2-1111-7000-8000-00000000000${nth}`

test.each<[SendStep, { writtenAgo: number; heldAgo?: number }]>([
  ['pause', { writtenAgo: 300 }],
  ['send', { writtenAgo: 301 }],
  ['send', { writtenAgo: -MINUTE }],
  ['stale', { writtenAgo: 30 * MINUTE }],
  ['held', { writtenAgo: MINUTE, heldAgo: MINUTE }],
  ['send', { writtenAgo: MINUTE, heldAgo: MINUTE + 1 }],
])('%s: %o', (step, { writtenAgo, heldAgo }) => {
  const at = (ago: number) => new Date(NOW - ago).toISOString()
  const turns: Comment['turns'] = [{ by: 'you', text: 'And?', at: at(writtenAgo), kind: 'message' }]
  const old: Comment = { id: '00000a', text: 'Fix', target: {}, status: 'open', createdAt: at(40 * MINUTE) }
  const heldAt = heldAgo === undefined ? undefined : NOW - heldAgo
  expect(nextStep([{ ...old, turns }, old], { heldAt, now: NOW })).toBe(step)
})

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: NOW })
  onTestFinished(() => void vi.useRealTimers())
})

async function setUp() {
  const path = scratchRepo({ 'a.txt': 'a\n' })
  writeFiles(path, { 'a.txt': 'b\n' })
  const tracker = await trackWork(path)
  const occupied = new Set<string>()
  const held = createHeldSends()
  const host = { tracker, persist: true, usage: { capture: vi.fn() }, send: vi.fn() }
  const wake = vi.fn(async () => ({ count: 1 }))
  const sent = () => wake.mock.calls.splice(0).map((call: unknown[]) => (call[1] as { key: string }).key)
  const { autoSend } = createAutoSend({
    host,
    runs: { isBusy: (worktree) => occupied.has(worktree) },
    claims: { retryUnclaiming: vi.fn() },
    recipients: createRecipients(host),
    held,
    activity: createAgentActivity(host),
    recovery: { recover: vi.fn() },
    wake,
  })
  const attach = (kind: AgentKind, nth: number, event: 'stop' | 'edit' = 'stop', parent?: number) => {
    vi.advanceTimersByTime(1)
    return tracker.agentEvent({ kind, sessionId: id(nth), cwd: path, event, parent })!.agent
  }
  const later = (ms: number) => {
    vi.advanceTimersByTime(ms)
    autoSend()
    return sent()
  }
  return { path, tracker, occupied, held, change: [...tracker.changes.values()][0]!, attach, later }
}

test('sends waiting comments to an idle agent, but not after 30 minutes', async () => {
  const { path, occupied, held, change, attach, later } = await setUp()
  storeTranscript('claude', id(1), { worktree: path })
  const agent = attach('claude', 1)
  expect(later(1000)).toEqual([])
  add(path, { text: 'Fix it' })
  expect(later(300)).toEqual([])
  expect(later(1)).toEqual([agent.key])
  occupied.add(change.id)
  expect(later(1000)).toEqual([])
  occupied.clear()
  expect(later(30 * MINUTE)).toEqual([])
  expect(held.isSendHeld(change.id)).toBe(true)
  add(path, { text: 'And this' })
  expect(later(1000)).toEqual([agent.key])
  expect(held.isSendHeld(change.id)).toBe(false)
})

test('after a failed delivery, sends nothing automatically until the user writes again', async () => {
  const { path, held, change, attach, later } = await setUp()
  storeTranscript('claude', id(1), { worktree: path })
  const agent = attach('claude', 1)
  held.holdSends(change.id, [add(path, { text: 'Fix it' })])
  for (let pass = 0; pass < 3; pass++) expect(later(1000)).toEqual([])
  add(path, { text: 'And this' })
  expect(later(1000)).toEqual([agent.key])
})

test('sends a comment to the idle agent it is for while another one is working', async () => {
  const { path, attach, later } = await setUp()
  for (const nth of [1, 2]) storeTranscript('codex', id(nth), { worktree: path })
  const idle = attach('codex', 1)
  const busy = attach('codex', 2, 'edit')
  add(path, { text: 'For you', to: idle.key })
  expect(later(1000)).toEqual([idle.key])
  claim(path, idle, 'sent automatically')
  add(path, { text: 'For whoever works here' })
  expect(later(1000)).toEqual([])
  expect(later(15_000)).toEqual([])
  expect(busy.state).toBe('working')
})

test('wakes the agent that has made the change, even if another one is working in the worktree', async () => {
  const { path, tracker, attach, later } = await setUp()
  for (const nth of [1, 2]) storeTranscript('codex', id(nth), { worktree: path })
  const maker = attach('codex', 1)
  tracker.agentEvent({ ...maker, cwd: path, event: 'edit', edited: path })
  attach('codex', 1)
  attach('codex', 2, 'edit')
  add(path, { text: 'Why?' })
  expect(later(1000)).toEqual([maker.key])
  // By then, no agent is listed with the change.
  vi.advanceTimersByTime(48 * 60 * MINUTE)
  add(path, { text: 'Why so?' })
  expect(later(1000)).toEqual([maker.key])
  expect(tracker.agents.in(changeIdOf(path))).toMatchObject([{ key: maker.key }])
})

test('detects by the transcript that an agent was stopped, or that it exists without hooks', async () => {
  const { path, tracker, change, attach, later } = await setUp()
  add(path, { text: 'Fix it' })
  expect(later(1000)).toEqual([])
  const stopped = { type: 'event_msg', payload: { type: 'turn_aborted' } }
  storeTranscript('codex', id(1), { worktree: path, lines: [stopped] })
  expect(later(9000)).toEqual([])
  expect(later(1000)).toEqual([`codex:${id(1)}`])
  const { key } = attach('codex', 1, 'edit')
  expect(later(14_000)).toEqual([])
  expect(later(1000)).toEqual([key])
  expect(tracker.agents.in(change.id)).toMatchObject([{ key, state: 'idle' }])
})

test('marks an agent as idle when its program is gone, even if no comments are waiting', async () => {
  const { path, tracker, change, attach, later } = await setUp()
  storeTranscript('claude', id(1), { worktree: path })
  // No process has this id.
  for (let nth = 0; nth < 2; nth++) attach('claude', 1, 'edit', 2 ** 30)
  later(14_000)
  expect(tracker.agents.in(change.id)).toMatchObject([{ state: 'working' }])
  later(1000)
  expect(tracker.agents.in(change.id)).toMatchObject([{ state: 'idle' }])
})

test('notices a turn that started while the engine was stopped', async () => {
  const { path, tracker, change, attach } = await setUp()
  storeTranscript('claude', id(4), { worktree: path })
  attach('claude', 4)
  openInClaude(id(4), 'waiting', { waitingFor: 'permission prompt' })
  vi.advanceTimersByTime(1000)
  createAgentActivity({ tracker }).correctStates()
  expect(tracker.agents.in(change.id)).toMatchObject([{ state: 'working' }])
})

test('uses the state that Claude Code reports', async () => {
  const { path, attach, later } = await setUp()
  storeTranscript('claude', id(4), { worktree: path })
  const { key } = attach('claude', 4)
  openInClaude(id(4), 'busy')
  add(path, { text: 'Fix it' })
  expect(later(1000)).toEqual([])
  expect(later(20_000)).toEqual([])
  // Stopping an agent before it answers leaves no other trace. A server that it started may keep running.
  openInClaude(id(4), 'shell')
  expect(later(1000)).toEqual([key])
  // A hook has reported a new turn, but the status is still that of the last one.
  attach('claude', 4, 'edit')
  expect(later(1000)).toEqual([])
})

test('ignores the state that Claude Code reported before the machine was restarted', async () => {
  const { path, attach, later } = await setUp()
  storeTranscript('claude', id(4), { worktree: path })
  const { key } = attach('claude', 4)
  // Another process has its id now.
  openInClaude(id(4), 'busy', { statusUpdatedAt: Date.now() - uptime() * 1000 - MINUTE })
  add(path, { text: 'Fix it' })
  expect(later(1000)).toEqual([key])
})

test('after the user has stopped an agent, waits a moment for their new instructions', async () => {
  const { path, attach, later } = await setUp()
  const { key } = attach('claude', 5)
  add(path, { text: 'Fix it' })
  const stopped = { type: 'user', message: { content: '[Request interrupted by user]' } }
  const timestamp = new Date(Date.now() + 500).toISOString()
  storeTranscript('claude', id(5), { worktree: path, lines: [{ ...stopped, timestamp }] })
  expect(later(1000)).toEqual([])
  expect(later(8000)).toEqual([])
  expect(later(2000)).toEqual([key])
})

test("doesn't start a second run if the agent has resumed by itself", async () => {
  const { path, tracker, change, attach, later } = await setUp()
  attach('claude', 3)
  const went = { type: 'user', message: { content: 'Stop hook feedback: the tests fail' }, isMeta: true }
  const at = (ms: number) => new Date(Date.now() + ms).toISOString()
  storeTranscript('claude', id(3), { worktree: path, lines: [{ ...went, timestamp: at(100) }] })
  add(path, { text: 'Fix it' })
  expect(later(1000)).toEqual([])
  expect(tracker.agents.in(change.id)).toMatchObject([{ state: 'working' }])

  // The same for an agent that started before its hooks were connected.
  tracker.agents.forget(`claude:${id(3)}`)
  expect(later(10_000)).toEqual([])
  expect(tracker.agents.in(change.id)).toMatchObject([{ state: 'working' }])
})

test('sends a stopped agent the comments addressed to it, even if another one is working', async () => {
  const { path, attach, later } = await setUp()
  const aborted = { type: 'event_msg', payload: { type: 'turn_aborted' } }
  storeTranscript('codex', id(1), { worktree: path, lines: [aborted] })
  storeTranscript('codex', id(2), { worktree: path })
  const [stopped, busy] = [attach('codex', 1, 'edit'), attach('codex', 2, 'edit')]
  add(path, { text: 'For you', to: stopped.key })
  add(path, { text: 'For the other', to: busy.key })
  expect(later(14_000)).toEqual([])
  expect(later(1000)).toEqual([stopped.key])
})

test('sends what a new conversation has left to the same agent, but not while it runs', async () => {
  const { path, occupied, change, attach, later } = await setUp()
  storeTranscript('codex', id(5), { worktree: path })
  const { key } = attach('codex', 5)
  add(path, { text: 'Fix it', to: 'new:codex' })
  occupied.add(change.id)
  expect(later(1000)).toEqual([])
  occupied.clear()
  expect(later(1000)).toEqual([key])
})
