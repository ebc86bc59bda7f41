import { expect, test } from 'vitest'
import type { Comment, CommentTurn } from '../../common/records/comments.ts'
import { at, comment, delivered } from '../../test/support/comments.ts'
import { hasUnseenAnswer, lastAsked, newComment, newShare, replied, targetKind, updated } from './comment-rules.ts'
import { newAsk } from './question-rules.ts'

test.each<[string, Partial<Comment>, string | undefined]>([
  ['to the conversation that had the comment', { delivered: delivered('claude:1') }, 'claude:1'],
  ['to the conversation it was addressed to', { to: 'codex:1', delivered: delivered('codex:1') }, 'codex:1'],
  ['to any agent after a new conversation', { to: 'new:claude', delivered: delivered('new:claude') }, undefined],
  ['to any agent after a new conversation has taken it', { delivered: delivered('new:codex') }, undefined],
  ['to the new conversation that it still waits for', { to: 'new:claude' }, 'new:claude'],
])('sends a follow-up %s', (_case, state, to) => {
  const next = replied(comment('a', { ...state, resolvedAt: at(2) }), { by: 'you', text: ' And? ' }, at(3))
  expect(next).toMatchObject({ status: 'open', seenAt: at(3), turns: [{ by: 'you', text: 'And?', kind: 'message' }] })
  expect([next.to, next.delivered, next.resolvedAt]).toEqual([to, undefined, undefined])
})

test('reopening keeps the replies and the address, unless it was addressed to a new conversation', () => {
  const resolved = updated(
    comment('a', { delivered: delivered('claude:1') }),
    { status: 'resolved', by: 'agent' },
    at(2),
  )
  const turn = { by: 'agent', name: 'Claude Code', text: '', at: at(2), kind: 'resolve' }
  expect(resolved).toMatchObject({ status: 'resolved', resolvedBy: 'agent', turns: [turn] })
  const reopened = updated({ ...resolved, to: 'claude:1' }, { status: 'open' }, at(3))
  expect([reopened.to, reopened.delivered, reopened.resolvedBy, reopened.turns]).toEqual([
    'claude:1',
    undefined,
    undefined,
    [turn],
  ])
  expect(updated({ ...resolved, to: 'new:claude' }, { status: 'open' }, at(3)).to).toBeUndefined()
  expect(updated(comment('a'), { status: 'resolved' }, at(3))).toMatchObject({ resolvedBy: 'you' })
})

test('"do this first" releases a claimed comment, unless the agent has answered', () => {
  const claimed = comment('a', { delivered: delivered('claude:1', 5), baseline: {} })
  const early: CommentTurn = { by: 'agent', text: 'a', at: at(4), kind: 'reply' }
  const again = updated({ ...claimed, turns: [early] }, { urgent: true }, at(6))
  expect([again.urgent, again.delivered, again.baseline]).toEqual([true, undefined, undefined])
  const answered = updated({ ...claimed, turns: [{ ...early, at: at(5) }] }, { urgent: true }, at(6))
  expect(answered.delivered).toEqual(claimed.delivered)
  expect(updated(again, { urgent: false }, at(7)).urgent).toBeUndefined()
})

test('drops empty questions and options, and rejects empty comments', () => {
  const options = [{ label: ' ' }, { label: 'A' }]
  const questions = [
    { text: ' ', options },
    { text: ' Which? ', options },
    { text: 'Why?', options: [] },
  ]
  expect(newAsk('a', { questions, via: 'cli' }, at(0))).toMatchObject({
    text: 'Which?\n\nWhy?',
    source: { questions: [{ text: 'Which?', options: [{ label: 'A' }] }, { text: 'Why?' }] },
  })
  expect(() => newAsk('a', { questions: [{ text: ' ', options }], via: 'cli' }, at(0))).toThrow('no question to ask')
  expect(() => newComment('a', { text: ' ' }, at(0))).toThrow('empty comment')
  expect(() => newShare('a', { text: ' ', images: [] }, at(0))).toThrow('nothing to share')
  expect(() => replied(comment('a'), { by: 'agent', text: ' ' }, at(0))).toThrow('empty reply')
})

test('an answer is unseen until the user looks at it, but not if it is older than the given time', () => {
  const turns: CommentTurn[] = [{ by: 'agent', text: 'a', at: at(5), kind: 'reply' }]
  expect(hasUnseenAnswer(comment('a', { turns }), at(4))).toBe(true)
  expect(hasUnseenAnswer(comment('a', { turns }), at(5))).toBe(false)
  expect(hasUnseenAnswer(comment('a', { turns, seenAt: at(6) }), at(4))).toBe(false)
  expect(hasUnseenAnswer(comment('a'), '')).toBe(false)
  const source: Comment['source'] = { kind: 'ask', questions: [], via: 'claude', answered: { at: at(6), text: 'Yes' } }
  expect(hasUnseenAnswer(comment('a', { turns, source }), at(4))).toBe(false)
  expect(hasUnseenAnswer(comment('a', { turns: [...turns, { ...turns[0]!, at: at(7) }], source }), at(4))).toBe(true)
  expect(lastAsked(comment('a', { createdAt: 'no time', turns }))).toBe(0)
})

test.each<[ReturnType<typeof targetKind>, Partial<Comment>]>([
  ['message', { source: { kind: 'message' }, target: { file: 'a.ts' } }],
  ['line', { target: { file: 'a.ts', line: 1, nodeId: 'a' } }],
  ['file', { target: { file: 'a.ts', nodeId: 'a' } }],
  ['map', { target: { nodeId: 'a' } }],
  ['change', { target: { label: 'This change' } }],
])('classifies the target as "%s"', (place, more) => {
  expect(targetKind(comment('a', more))).toBe(place)
})
