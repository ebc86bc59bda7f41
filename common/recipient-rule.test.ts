import { expect, test } from 'vitest'
import { recipientOf } from './recipient-rule.ts'
import type { AgentSession } from './records/agents.ts'

type Facts = Pick<AgentSession, 'key' | 'lastSeen' | 'elsewhere' | 'changedAt' | 'isAside'>

const asked: Facts = { key: 'only asked', lastSeen: 9 }
const made: Facts = { key: 'made the change', lastSeen: 5, changedAt: 4 }
const script: Facts = { key: 'for a script', lastSeen: 10, isAside: true }

test.each<[string, Facts[], string | undefined, to?: string]>([
  ['the picked conversation', [made, asked], 'only asked', 'only asked'],
  ['nobody else if the picked conversation is gone', [made], undefined, 'only asked'],
  ['the latest of two that have changed the worktree', [{ ...made, key: 'first', changedAt: 3 }, made], made.key],
  ['the one that has changed the worktree, not one that was only asked something', [asked, made], made.key],
  ['the latest one if none has changed a file', [{ ...asked, key: 'before', lastSeen: 8 }, asked], asked.key],
  ['no script while another conversation is known', [script, asked], asked.key],
  ['no script that has changed the worktree after another conversation', [{ ...script, changedAt: 9 }, made], made.key],
  ['a script that has made the change alone', [asked, { ...script, changedAt: 9 }], script.key],
  ['a script if there is nobody else', [script], script.key],
  ['a script that the user has continued by hand', [{ ...script, isAside: undefined }, asked], script.key],
  ['one that edits the worktree from another folder', [asked, { ...made, elsewhere: '/shop' }], made.key],
  [
    'one that works here, not one that has left without a change',
    [
      { ...asked, elsewhere: '/shop' },
      { ...asked, key: 'here', lastSeen: 1 },
    ],
    'here',
  ],
])('a comment goes to %s', (_, candidates, expected, to) => {
  expect([candidates, candidates.toReversed()].map((all) => recipientOf(to, all)?.key)).toEqual([expected, expected])
})
