import { expect, test } from 'vitest'
import { AGENT_NAMES } from '../../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../../common/records/agents.ts'
import {
  composerHint,
  fixAction,
  freshKind,
  newKind,
  type Recipients,
  sendToNow,
  sentToast,
  shortSessionId,
} from './agents.ts'

const agent = (kind: AgentSession['kind'], state: AgentSession['state'], lastSeen = 0): AgentSession => {
  return { key: `${kind}:1`, kind, name: AGENT_NAMES[kind], sessionId: '1', state, lastSeen }
}
const NOBODY: Recipients = { saved: false, stopped: false, review: false, agents: [], connected: false, kinds: [] }
const CONNECTED: Recipients = { ...NOBODY, connected: true, kinds: ['codex', 'claude'], fresh: 'codex' }
const REVIEW: Recipients = { ...CONNECTED, review: true }
const withAgents = (...agents: AgentSession[]): Recipients => ({ ...CONNECTED, agents })

test.each<[who: Recipients, hint: string, fix: string]>([
  [{ ...NOBODY, saved: true }, 'Saved in this page · Copy as prompt sends it', 'Copy fix prompt'],
  [NOBODY, "No agent connected · it's included in Copy as prompt", 'Copy fix prompt'],
  [CONNECTED, 'Delivered when an agent starts here', 'Ask agent to fix'],
  [REVIEW, 'Starts in this review’s checkout · it can edit files there', 'Ask Codex to fix'],
  [withAgents(agent('codex', 'working')), 'Codex gets this after its next tool call', 'Ask Codex to fix'],
  [withAgents(agent('codex', 'idle')), 'Codex is idle · it gets this right away', 'Ask Codex to fix'],
  [withAgents(agent('cursor', 'working')), 'Cursor gets this when it finishes its step', 'Ask Cursor to fix'],
  [withAgents(agent('cursor', 'idle')), 'Cursor gets this when it next finishes a step', 'Ask Cursor to fix'],
])('%#. %o', (who, hint, fix) => {
  const to = sendToNow('', who)
  expect([composerHint(to, who), fixAction(to, who).label]).toEqual([hint, fix])
})

test('says that a comment was sent only if there is an agent', () => {
  const toasts = [withAgents(agent('codex', 'idle')), CONNECTED, { ...NOBODY, saved: true }].map((who) =>
    sentToast(who, true),
  )
  expect(toasts).toEqual(['Sent · do this first', 'Saved for the next agent here', 'Saved in this page'])
})

test('sends a comment to the chosen agent as long as it is there', () => {
  const two = withAgents(agent('claude', 'idle', 1), agent('codex', 'idle', 2))
  expect(['claude:1', 'gone:1', 'new:claude', ''].map((to) => sendToNow(to, two))).toEqual([
    'claude:1',
    'codex:1',
    'codex:1',
    'codex:1',
  ])
  expect(['gone:1', 'new:claude', 'new:cursor'].map((to) => sendToNow(to, REVIEW))).toEqual([
    'new:codex',
    'new:claude',
    'new:codex',
  ])
  expect([newKind('new:claude', two), newKind('claude:1', two)]).toEqual(['claude', undefined])
  expect(freshKind(['codex', 'claude'], [agent('cursor', 'idle', 3), agent('claude', 'idle', 1)])).toBe('claude')
})

test.each([
  ['0199a2f4-1c7e-7d20-b6d1-9a3f5c2e8d41', '2e8d41'],
  ['abc', 'abc'],
])('%s', (id, short) => {
  expect(shortSessionId(id)).toBe(short)
})
