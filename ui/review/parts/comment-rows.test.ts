import { expect, test } from 'vitest'
import type { Comment, CommentTurn } from '../../../common/records/comments.ts'
import type { ThreadState } from '../model/thread-state.ts'
import { commentRow } from './comment-rows.ts'

const at = (minute: number) => `2026-01-05T10:0${minute}:00.000Z`
const agent = (minute: number, text = 'Done'): CommentTurn => ({
  by: 'agent',
  name: 'Codex',
  text,
  at: at(minute),
  kind: 'reply',
})
const you = (minute: number): CommentTurn => ({ by: 'you', text: 'And here?', at: at(minute), kind: 'message' })

function row(more: Partial<Comment>, state: ThreadState = 'waiting') {
  const comment: Comment = { id: 'a1b2c3', text: 'Why?', target: {}, status: 'open', createdAt: at(0), ...more }
  return commentRow(comment, {
    threadState: () => state,
    agentNameOf: () => 'Agent',
    plain: (text) => text,
    waiting: 'not sent',
  })
}

test('shows the last answer and the state of the comment', () => {
  const delivered = { to: 'claude:1', name: 'Claude Code', at: at(1), via: 'sent now' } as const
  expect(row({ delivered, turns: [agent(2)], target: { file: 'src/a.ts', line: 3 } }, 'replied')).toMatchObject({
    text: 'Done',
    word: 'Replied',
    place: 'a.ts:3',
    agent: 'Codex',
    mine: false,
  })
  expect(row({ delivered, turns: [agent(2, '')] }).text).toBe('Why?')
  expect(row({ delivered }, 'received')).toMatchObject({ word: 'With Claude Code', place: 'This change', mine: true })
  expect(row({}).word).toBe('Not sent')
})

test('shows "first" until an agent has replied to the last message', () => {
  const first = (turns: CommentTurn[], more: Partial<Comment> = {}) => row({ urgent: true, turns, ...more }).first
  expect([first([]), first([agent(1)]), first([agent(1), you(2)])]).toEqual([true, false, true])
  expect([first([], { status: 'resolved' }), first([], { source: { kind: 'share' } })]).toEqual([false, false])
})
