import { expect, test } from 'vitest'
import type { Comment, CommentSource } from '../../common/records/comments.ts'
import { at, codexAsk, comment } from '../../test/support/comments.ts'
import { replied } from './comment-rules.ts'
import { answeredByWords, answerText, askWaiting } from './question-rules.ts'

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

test('labels the answers to several questions', () => {
  const one = { text: 'Which?', options: [] }
  expect(answerText([one], [' A '])).toBe('A')
  expect(answerText([one, { ...one, header: 'Colour' }], ['', 'red'])).toBe('Which?: (no answer)\nColour: red')
})
