import { expect, test } from 'vitest'
import { AGENT_NAMES } from '../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { Comment, CommentTurn, Delivery } from '../../../common/records/comments.ts'
import { clock } from '../../kit/pieces/text.ts'
import { type Around, deliveryLine, summarize, threadState, threadStatusText, threadTimeline } from './thread-state.ts'

const NOW = Date.parse('2026-01-05T10:00:00.000Z')
const ago = (seconds: number) => new Date(NOW - seconds * 1000).toISOString()

const agent = (kind: AgentSession['kind'], state: AgentSession['state'], seen = 1000): AgentSession => {
  return { key: `${kind}:1`, kind, name: AGENT_NAMES[kind], sessionId: '1', state, lastSeen: NOW - seen * 1000 }
}
const around = (agents: AgentSession[], more: Partial<Around> = {}): Around => {
  return { saved: false, agents, hooks: { codex: true }, held: false, now: NOW, ...more }
}
const comment = (more: Partial<Comment> = {}): Comment => {
  return { id: 'c1', text: 'Why?', target: {}, status: 'open', createdAt: ago(60), ...more }
}
const handed = (via: Delivery['via'], seconds: number): Partial<Comment> => {
  return { delivered: { to: 'codex:1', name: 'Codex', at: ago(seconds), via } }
}
const turn = (by: CommentTurn['by'], seconds: number): CommentTurn => {
  return {
    by,
    text: 'So',
    at: ago(seconds),
    kind: by === 'you' ? 'message' : 'reply',
    ...(by === 'agent' && { name: 'Codex' }),
  }
}

const idle = around([agent('codex', 'idle')])
const busy = around([agent('codex', 'working')])

test.each<[line: string | undefined, dueIn: number | undefined, comment: Partial<Comment>, around: Around]>([
  ['Sending to Codex…', 10, { createdAt: ago(5) }, idle],
  ['Not sent yet', undefined, { createdAt: ago(15) }, idle],
  ["Didn't reach Codex", undefined, {}, { ...idle, held: true }],
  ["Didn't reach Codex: It's too long.", undefined, {}, { ...idle, held: true, failure: "It's too long." }],
  ["Didn't reach Codex", undefined, { createdAt: ago(5) }, { ...idle, held: true, heldSince: NOW - 1000 }],
  ['Sending to Codex…', 10, { createdAt: ago(5) }, { ...idle, held: true, heldSince: NOW - 9000 }],
  ['Codex gets it at its next step', undefined, {}, busy],
  ['Waiting to be delivered', undefined, { createdAt: ago(5) }, around([agent('cursor', 'working')])],
  ['Waiting to be delivered', undefined, {}, around([])],
  ['Saved in this page · Copy as prompt sends it', undefined, {}, around([], { saved: true })],
  ['Waiting to be delivered', undefined, { to: 'new:claude' }, idle],
  ['Codex is working on it', undefined, handed('while working', 5), busy],
  [`Codex has it, starting…`, 115, handed('sent now', 5), idle],
  [`Codex has it, starting…`, 115, handed('sent now', 5), busy],
  ['Codex is working on it', undefined, handed('sent now', 5), around([agent('codex', 'working', 2)])],
  [`Received by Codex ${clock(ago(120))}`, undefined, handed('sent automatically', 120), around([])],
  [undefined, undefined, { turns: [turn('agent', 5)] }, idle],
  ['Sending to Codex…', 14, { turns: [turn('agent', 5), turn('you', 1)] }, idle],
  [undefined, undefined, { status: 'resolved', turns: [turn('you', 1)] }, idle],
])('%s', (text, dueIn, more, where) => {
  const line = deliveryLine(comment(more), where)
  expect([line?.text, line?.due && (line.due - NOW) / 1000]).toEqual([text, dueIn])
})

test('shows the most urgent state of several comments, and all states in the tooltip', () => {
  const fresh = comment({ unseen: true, turns: [turn('agent', 5)] })
  const group = [comment(), fresh, comment()]
  expect(summarize(group, idle)).toMatchObject({
    state: 'new',
    own: [fresh],
    tip: '1 new reply from Codex · 2 waiting',
  })
  const settled = { ...fresh, status: 'resolved' as const }
  expect(summarize([settled, settled], idle)!.tip).toBe('2 new resolved from Codex')
  expect(summarize([comment(handed('sent now', 9))], busy)!.tip).toBe(`1 with Codex since ${clock(ago(9))} · working`)
})

test('describes the state of a comment and its history', () => {
  const told = (more: Partial<Comment>, where = idle) => {
    const one = comment(more)
    return [threadState(one, where), threadStatusText(one, where)]
  }
  expect(told({})).toEqual(['waiting', 'waiting'])
  expect(told({}, { ...idle, held: true })).toEqual(['waiting', 'not sent'])
  expect(told({}, { ...idle, saved: true })).toEqual(['waiting', 'saved'])
  expect(told(handed('sent now', 9))).toEqual(['received', `with Codex · ${clock(ago(9))}`])
  expect(told(handed('sent now', 9), busy)).toEqual(['working', 'Codex working'])
  const answered = { ...handed('sent now', 9), turns: [turn('agent', 5)] }
  expect(told(answered)).toEqual(['replied', `replied ${clock(ago(5))}`])
  const settled = { ...answered, status: 'resolved', resolvedBy: 'agent', resolvedAt: ago(5) } as const
  expect(told({ ...settled, unseen: true })).toEqual(['new', `resolved by Codex ${clock(ago(5))}`])
  expect(threadTimeline(comment(), around([]))).toBe(
    `Sent ${clock(ago(60))} → Waiting for an agent. No agent has worked here since the Codex hooks were set up. An agent shows up after its next step in this worktree.`,
  )
  expect(threadTimeline(comment({ ...handed('sent now', 9), turns: [turn('agent', 5), turn('you', 2)] }), idle)).toBe(
    `Sent ${clock(ago(60))} → Codex replied ${clock(ago(5))} → you wrote back ${clock(ago(2))} → received by Codex ${clock(ago(9))} (sent now)`,
  )
})
