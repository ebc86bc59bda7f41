import { expect, test } from 'vitest'
import { scanNarration } from './narration.ts'

const at = '2030-01-01T00:00:00.000Z'
const lines = (...entries: object[]) => entries.map((entry) => JSON.stringify({ timestamp: at, ...entry }))
const codex = (role: string, text: string, phase?: string) => ({
  type: 'response_item',
  payload: { type: 'message', role, phase, content: [{ type: 'text', text }] },
})
const hook = (text: string) => ({
  type: 'attachment',
  attachment: { type: 'hook_additional_context', content: [text] },
})
const hears = (content: unknown, isMeta?: boolean) => ({ type: 'user', isMeta, message: { content } })
const says = (text: string, stop_reason: string) => ({
  type: 'assistant',
  message: { stop_reason, content: [{ type: 'text', text }, { type: 'tool_use' }] },
})

test('returns remarks with the comments named in their turn, and marks the last one', () => {
  const first = scanNarration(
    lines(
      hears('Do [00000a] and [00000b], [00000a] first'),
      says(' Looking ', 'tool_use'),
      hears([{ type: 'tool_result', tool_use_id: 'toolu_1', content: '[00000f]' }]),
      hook('Now [00000c]'),
      says('Fixing', 'tool_use'),
      says('Done', 'end_turn'),
    ),
  )
  expect(first.said).toEqual([
    { at, text: 'Looking', on: [['00000a', '00000b']] },
    { at, text: 'Fixing', on: [['00000a', '00000b'], ['00000c']] },
    { at, text: 'Done', on: [['00000a', '00000b'], ['00000c']], isLast: true },
  ])
  const next = scanNarration(lines(says('Still', 'tool_use'), hears('Thanks'), says('More', 'tool_use')), first.inbox)
  expect(next.said.map(({ on }) => on.length)).toEqual([2, 0])
})

test('starts a turn of Codex at its event, and keeps the last 20 messages', () => {
  const given = Array.from({ length: 25 }, (_, n) => codex(n % 2 ? 'user' : 'developer', `[0000${n + 10}]`))
  const { said, inbox } = scanNarration(
    lines(
      codex('user', '[00000a]'),
      { type: 'event_msg', payload: { type: 'task_started' } },
      codex('assistant', 'Looking', 'commentary'),
      codex('assistant', 'Done', 'final_answer'),
      ...given,
    ),
  )
  expect(said).toEqual([
    { at, text: 'Looking', on: [] },
    { at, text: 'Done', on: [], isLast: true },
  ])
  expect(inbox.map(([id]) => id)).toEqual(given.slice(-20).map((_, n) => `0000${n + 15}`))
})
