import { expect, test } from 'vitest'
import type { Comment } from '../../common/records/comments.ts'
import { at, comment, delivered } from '../../test/support/comments.ts'
import { progressTarget, withProgress } from './progress-rules.ts'

test('adds a remark to the first open comment in the latest message that names any', () => {
  const claimed = (id: string, more: Partial<Comment> = {}) =>
    comment(id, { delivered: delivered('claude:1'), ...more })
  const comments = [
    claimed('a'),
    claimed('b', { resolvedAt: at(5) }),
    claimed('c'),
    claimed('d', { delivered: delivered('claude:2') }),
    claimed('e', { source: { kind: 'share' } }),
    claimed('f', { delivered: delivered('new:claude') }),
  ]
  const target = (on: string[][], second = 6) =>
    progressTarget(comments, 'claude:1', { at: at(second), text: 'x', on })?.id
  expect(target([['a'], ['b', 'c'], ['d', 'e', 'gone']])).toBe('c')
  expect(target([['a'], ['b', 'c']], 4)).toBe('b')
  expect(target([['a'], ['b']])).toBeUndefined()
  expect(target([['d']])).toBeUndefined()
  expect(target([['f']])).toBe('f')
})

test('adds the last remark of a turn only to a comment without an answer', () => {
  const turns = [{ by: 'agent', text: 'Yes', at: at(5), kind: 'reply' } as const]
  const [answered, open] = ['a', 'b'].map((id) => comment(id, { delivered: delivered('claude:1') }))
  const comments = [{ ...answered!, turns }, open!]
  const target = (on: string[]) =>
    progressTarget(comments, 'claude:1', { at: at(6), text: 'x', on: [on], isLast: true })
  expect(target(['a', 'b'])?.id).toBe('b')
  expect(target(['a'])).toBeUndefined()
})

test('keeps the last 40 remarks, each once', () => {
  const remarks = Array.from({ length: 41 }, (_, n) => ({ at: at(n), text: `${n} `.repeat(400), on: [['a']] }))
  const claimed = comment('a', { delivered: delivered('claude:1') })
  const [changed] = withProgress([claimed], 'claude:1', [...remarks, remarks[40]!])
  expect(changed?.progress?.map((line) => line.at)).toEqual(remarks.slice(1).map((remark) => remark.at))
  expect(changed?.progress?.[0]?.text).toHaveLength(600)
  expect(withProgress([changed!], 'claude:1', remarks.slice(5))).toEqual([])
})
