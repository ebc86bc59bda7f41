import { expect, test } from 'vitest'
import type { Comment } from '../../common/records/comments.ts'
import { at, codexAsk, comment, delivered } from '../../test/support/comments.ts'
import { claimed, readdressed, unclaimed, waitingFor } from './claim-rules.ts'
import { replied } from './comment-rules.ts'

const ids = (comments: readonly Comment[]) => comments.map(({ id }) => id)

test("returns the comments for a conversation, urgent ones first, and answers to Codex's questions separately", () => {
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

test('leaves out comments about earlier work, unless the user has replied since', () => {
  const comments = [comment('old'), replied(comment('again'), { by: 'you', text: 'And now?' }, at(2))]
  expect(ids(waitingFor(comments, 'codex:1', { since: at(1) }))).toEqual(['again'])
})

test('removes the address of a deleted conversation from waiting comments, but not from answers', () => {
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
