import { expect, test } from 'vitest'
import type { Comment, CommentSource, CommentTurn, Delivery } from '../../common/records/comments.ts'
import {
  answeredByWords,
  answerText,
  askWaiting,
  claimed,
  lastAsked,
  newAsk,
  newComment,
  newShare,
  placeOf,
  progressTarget,
  readdressed,
  replied,
  unclaimed,
  unseen,
  updated,
  waitingFor,
  withProgress,
} from './comment-rules.ts'

const at = (second: number) => new Date(Date.UTC(2024, 0, 1, 0, 0, second)).toISOString()
const delivered = (to: string, second = 1): Delivery => ({ to, name: 'Claude Code', at: at(second), via: 'sent now' })
const comment = (id: string, more: Partial<Comment> = {}): Comment => ({
  ...newComment(id, { text: id }, at(0)),
  ...more,
})
const codexAsk = (id: string) =>
  newAsk(id, { questions: [{ text: 'Which?', options: [] }], via: 'codex', callId: `call-${id}`, to: 'codex:1' }, at(0))
const ids = (comments: readonly Comment[]) => comments.map(({ id }) => id)

test.each<[string, Partial<Comment>, string | undefined]>([
  ['to the session that had it', { delivered: delivered('claude:1') }, 'claude:1'],
  ['to the session it was meant for', { to: 'codex:1', delivered: delivered('codex:1') }, 'codex:1'],
  ['to any after a new conversation', { to: 'new:claude', delivered: delivered('new:claude') }, undefined],
  ['to any after a new conversation that took it', { delivered: delivered('new:codex') }, undefined],
  ['to the new conversation it still waits for', { to: 'new:claude' }, 'new:claude'],
])('a follow-up goes %s', (_case, state, to) => {
  const next = replied(comment('a', { ...state, resolvedAt: at(2) }), { by: 'you', text: ' And? ' }, at(3))
  expect(next).toMatchObject({ status: 'open', seenAt: at(3), turns: [{ by: 'you', text: 'And?', kind: 'message' }] })
  expect([next.to, next.delivered, next.resolvedAt]).toEqual([to, undefined, undefined])
})

test('reopening keeps the conversation and the address, but not one that asked for a new conversation', () => {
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

test('"do this first" has a comment claimed again, unless the agent answered', () => {
  const inHand = comment('a', { delivered: delivered('claude:1', 5), baseline: {} })
  const early: CommentTurn = { by: 'agent', text: 'a', at: at(4), kind: 'reply' }
  const again = updated({ ...inHand, turns: [early] }, { urgent: true }, at(6))
  expect([again.urgent, again.delivered, again.baseline]).toEqual([true, undefined, undefined])
  const answered = updated({ ...inHand, turns: [{ ...early, at: at(5) }] }, { urgent: true }, at(6))
  expect(answered.delivered).toEqual(inHand.delivered)
  expect(updated(again, { urgent: false }, at(7)).urgent).toBeUndefined()
})

test("a session is handed what waits for it, urgent first, and answers to Codex's questions alone if asked", () => {
  const answer = replied(codexAsk('ask'), { by: 'you', text: 'This' }, at(1))
  const comments = [
    comment('a'),
    comment('b', { to: 'codex:1' }),
    comment('c', { urgent: true }),
    comment('d', { to: 'claude:1' }),
    comment('e', { delivered: delivered('codex:1') }),
    comment('f', { status: 'resolved' }),
    answer,
  ]
  expect(ids(waitingFor(comments, 'codex:1'))).toEqual(['c', 'a', 'b', 'ask'])
  expect(ids(waitingFor(comments, 'codex:1', { asksAlone: true }))).toEqual(['ask'])
  expect(ids(waitingFor(comments.slice(0, 3), 'codex:1', { asksAlone: true }))).toEqual(['c', 'a', 'b'])

  const settled = claimed(answer, delivered('codex:1', 2), {})
  expect(settled).toMatchObject({ status: 'resolved', resolvedBy: 'you' })
  expect(ids(waitingFor([unclaimed(settled)], 'codex:1'))).toEqual(['ask'])
})

test('an address that is gone is taken off what waits, never off an answer', () => {
  const comments = [
    comment('a', { to: 'claude:1' }),
    comment('b', { to: 'claude:2' }),
    comment('c', { to: 'claude:1', delivered: delivered('claude:1') }),
    comment('d'),
    replied(codexAsk('e'), { by: 'you', text: 'This' }, at(1)),
  ]
  const changed = readdressed(comments, (address) => address !== 'claude:2')
  expect(changed.map(({ id, to }) => [id, to])).toEqual([['a', undefined]])
})

test('a question waits until it is answered, dismissed or settled elsewhere', () => {
  const ask = codexAsk('a')
  const source = ask.source as Extract<CommentSource, { kind: 'ask' }>
  expect([ask.status, ask.text, askWaiting(ask)]).toEqual(['resolved', 'Which?', true])
  const settled: Comment[] = [
    comment('a'),
    { ...ask, resolvedBy: 'you' },
    { ...ask, source: { ...source, dismissed: { at: at(1) } } },
    replied(ask, { by: 'you', text: 'This' }, at(1)),
    ...answeredByWords([ask], 'codex:1', [
      { at: at(0), text: 'before' },
      { at: at(1), text: 'after' },
    ]),
  ]
  expect(settled.map(askWaiting)).toEqual(settled.map(() => false))
  expect(settled.at(-1)?.source).toMatchObject({ answered: { text: 'after', typed: true } })
  expect(answeredByWords([ask], 'codex:2', [{ at: at(1), text: 'a' }])).toEqual([])
})

test('only what says something is added', () => {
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

test('answers to several questions are told apart by their titles', () => {
  const one = { text: 'Which?', options: [] }
  expect(answerText([one], [' A '])).toBe('A')
  expect(answerText([one, { ...one, header: 'Colour' }], ['', 'red'])).toBe('Which?: (no answer)\nColour: red')
})

test("an answer is new until the reviewer looked, and the engine's start is where counting begins", () => {
  const turns: CommentTurn[] = [{ by: 'agent', text: 'a', at: at(5), kind: 'reply' }]
  expect(unseen(comment('a', { turns }), at(4))).toBe(true)
  expect(unseen(comment('a', { turns }), at(5))).toBe(false)
  expect(unseen(comment('a', { turns, seenAt: at(6) }), at(4))).toBe(false)
  expect(unseen(comment('a'), '')).toBe(false)
  expect(lastAsked(comment('a', { createdAt: 'no time', turns }))).toBe(0)
})

test.each<[ReturnType<typeof placeOf>, Partial<Comment>]>([
  ['message', { source: { kind: 'message' }, target: { file: 'a.ts' } }],
  ['line', { target: { file: 'a.ts', line: 1, nodeId: 'a' } }],
  ['file', { target: { file: 'a.ts', nodeId: 'a' } }],
  ['map', { target: { nodeId: 'a' } }],
  ['change', { target: { label: 'This change' } }],
])('counts the place as "%s"', (place, more) => {
  expect(placeOf(comment('a', more))).toBe(place)
})

test('a remark belongs to the first comment still open of the latest message that names any', () => {
  const inHand = (id: string, more: Partial<Comment> = {}) => comment(id, { delivered: delivered('claude:1'), ...more })
  const comments = [
    inHand('a'),
    inHand('b', { resolvedAt: at(5) }),
    inHand('c'),
    inHand('d', { delivered: delivered('claude:2') }),
    inHand('e', { source: { kind: 'share' } }),
  ]
  const target = (on: string[][], second = 6) =>
    progressTarget(comments, 'claude:1', { at: at(second), text: 'x', on })?.id
  expect(target([['a'], ['b', 'c'], ['d', 'e', 'gone']])).toBe('c')
  expect(target([['a'], ['b', 'c']], 4)).toBe('b')
  expect(target([['a'], ['b']])).toBeUndefined()
  expect(target([['d']])).toBeUndefined()
})

test('keeps the last 40 remarks, each once', () => {
  const remarks = Array.from({ length: 41 }, (_, n) => ({ at: at(n), text: `${n} `.repeat(400), on: [['a']] }))
  const inHand = comment('a', { delivered: delivered('claude:1') })
  const [changed] = withProgress([inHand], 'claude:1', [...remarks, remarks[40]!])
  expect(changed?.progress?.map((line) => line.at)).toEqual(remarks.slice(1).map((remark) => remark.at))
  expect(changed?.progress?.[0]?.text).toHaveLength(600)
  expect(withProgress([changed!], 'claude:1', remarks.slice(5))).toEqual([])
})
