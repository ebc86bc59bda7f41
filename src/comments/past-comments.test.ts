import { expect, test } from 'vitest'
import type { Comment } from '../../common/records/comments.ts'
import { at, comment, delivered } from '../../test/support/comments.ts'
import { swapped } from './past-comments.ts'

const claimed = comment('c', { delivered: delivered('claude:1') })
const answered = { ...claimed, turns: [{ by: 'agent', text: 'Done', at: at(5), kind: 'reply' } as const] }

/** Switches from change to change, starting with `one`. `edit` changes the comments after the first switch. */
function follow(names: readonly string[], comments: readonly Comment[], edit = (all: readonly Comment[]) => all) {
  let before = 'one'
  let state: ReturnType<typeof swapped> = { past: {}, own: comments }
  for (const [nth, now] of names.entries()) {
    const { past, own } = state
    state = swapped(past, nth === 1 ? edit(own) : own, before, now)
    before = now
  }
  return state.own
}

test.each<[string, readonly Comment[], readonly Comment[]]>([
  ['are stored when the next task begins', follow(['two'], [comment('a')]), []],
  ['come back with their change', follow(['two', 'three', 'one'], [comment('a')]), [comment('a')]],
  ['stay while an agent has to answer them', follow(['two', 'three'], [comment('a'), claimed]), [claimed]],
  ['leave with the next switch once they are answered', follow(['two', 'three'], [claimed], () => [answered]), []],
  [
    'come back with an answer that was given during the next task',
    follow(['two', 'one'], [comment('a'), claimed], () => [answered]),
    [comment('a'), answered],
  ],
  ['stay deleted', follow(['two', 'one'], [comment('a'), claimed], () => []), [comment('a')]],
])('comments %s', (_, own, expected) => {
  expect(own).toEqual(expected)
})

test('adds comments to those that are already stored for the same change', () => {
  const stored = { one: [comment('a')] }
  expect(swapped(stored, [comment('b')], 'one', 'two').past).toEqual({ one: [comment('a'), comment('b')] })
})
