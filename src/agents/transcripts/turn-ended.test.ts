import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../../test/support/scratch.ts'
import { turnEnded } from './turn-ended.ts'

const event = (type: string) => ({ type: 'event_msg', payload: { type } })
const user = (content: unknown) => ({ type: 'user', message: { content } })

test.each<[string, boolean, object[]]>([
  ['Codex, stopped', true, [event('task_started'), event('turn_aborted'), event('token_count')]],
  ['Codex, written to again', false, [event('task_complete'), event('user_message')]],
  [
    'Claude Code, stopped',
    true,
    [user('Go'), user([{ type: 'text', text: '[Request interrupted by user for tool use]' }])],
  ],
  [
    'Claude Code, at work',
    false,
    [user('[Request interrupted by user]'), { type: 'assistant', message: {} }, { type: 'system' }],
  ],
  ['nothing said', false, []],
])('%s', (_, isOver, lines) => {
  const file = join(scratchFolder(), 'a.jsonl')
  writeFileSync(file, lines.map((line) => `${JSON.stringify(line)}\n`).join(''))
  expect(turnEnded(file)).toBe(isOver)
})
