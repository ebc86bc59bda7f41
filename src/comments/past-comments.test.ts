import { expect, test } from 'vitest'
import type { Comment } from '../../common/records/comments.ts'
import { at, comment, delivered } from '../../test/support/comments.ts'
import { scratchFolder } from '../../test/support/scratch.ts'
import { changeIdOf } from '../base/change-id.ts'
import { readComments } from './comment-file.ts'
import { add, claim, remove, reply, unclaim, update } from './comments.ts'
import { swapComments, swapped } from './past-comments.ts'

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
])('comments %s', (_, own, expected) => {
  expect(own).toEqual(expected)
})

test('adds comments to those that are already stored for the same change', () => {
  const stored = { one: [comment('a')] }
  expect(swapped(stored, [comment('b')], 'one', 'two').past).toEqual({ one: [comment('a'), comment('b')] })
})

const CLAUDE = { key: 'claude:1', name: 'Claude Code' }

/** Switches a worktree to the next task while an agent works on a comment. */
function switchTask() {
  const worktree = scratchFolder()
  const swap = (before: string, now: string) => swapComments(changeIdOf(worktree), worktree, before, now)
  const { id } = add(worktree, { text: 'Why?' })
  const given = claim(worktree, CLAUDE, 'end of step', { baseline: { 'a.ts': 'old' } })
  swap('one', 'two')
  return { worktree, id, given, goBack: () => swap('two', 'one') }
}

test("doesn't leave a released comment to the next task, unless the user continues it there", () => {
  const { worktree, id, given, goBack } = switchTask()
  unclaim(worktree, given)
  expect(readComments(worktree)).toEqual([])
  goBack()
  expect(readComments(worktree)).toMatchObject([{ id, status: 'open' }])
  expect(readComments(worktree)[0]?.delivered).toBeUndefined()

  const next = switchTask()
  reply(next.worktree, next.id, { by: 'you', text: 'And here?' })
  unclaim(next.worktree, claim(next.worktree, CLAUDE, 'end of step'))
  expect(readComments(next.worktree)).toMatchObject([{ id: next.id, turns: [{ text: 'And here?' }] }])
})

test('accepts an answer after the comment has left with its change', () => {
  const { worktree, id, given, goBack } = switchTask()
  unclaim(worktree, given)
  update(worktree, id, { status: 'resolved', by: 'agent', note: 'Renamed' })
  expect(readComments(worktree)).toMatchObject([{ id, status: 'resolved', turns: [{ text: 'Renamed' }] }])
  expect(readComments(worktree)[0]?.baseline).toBeUndefined()
  goBack()
  expect(readComments(worktree)).toMatchObject([{ id, status: 'resolved' }])
})

test('a comment that is deleted during the next task stays deleted', () => {
  const { worktree, id, goBack } = switchTask()
  remove(worktree, id)
  goBack()
  expect(readComments(worktree)).toEqual([])
  expect(() => update(worktree, id, { seen: true })).toThrow(`no comment ${id}`)
})
