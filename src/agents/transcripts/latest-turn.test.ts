import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../../test/support/scratch.ts'
import { isPlanning, latestTurn, type Turn } from './latest-turn.ts'
import { noteTranscript } from './transcripts.ts'

const event = (type: string) => ({ type: 'event_msg', payload: { type } })
const user = (content: unknown, more: object = {}) => ({ type: 'user', message: { content }, ...more })
const assistant = (stop_reason: string | null, text = 'Done.') => ({
  type: 'assistant',
  message: { stop_reason, content: [{ type: 'text', text }] },
})
const system = (subtype: string, more: object = {}) => ({ type: 'system', subtype, ...more })
const command = [
  user('<local-command-caveat>Not for you</local-command-caveat>', { isMeta: true }),
  user('<command-name>/model</command-name>'),
  system('local_command'),
]

test('is planning only while plan mode is the latest mode', () => {
  const agent = { key: 'claude:1', kind: 'claude', name: '', sessionId: '1', state: 'idle', lastSeen: 0 } as const
  const file = join(scratchFolder(), '1.jsonl')
  noteTranscript(agent, file)
  const [edits, plan] = ['acceptEdits', 'plan'].map((permissionMode) => ({ ...user('Go'), permissionMode }))
  const result = (content: string) => user([{ type: 'tool_result', tool_use_id: 'toolu_1', content }])
  const approved = result('User has approved your plan. You can now start coding.')
  const planning = [
    [edits, plan],
    [plan, edits],
    [plan, result('x'.repeat(400_000))],
    [plan, approved],
  ].map((lines) => {
    const all = [...lines, assistant('end_turn', '"permissionMode":"plan"')]
    writeFileSync(file, all.map((line) => `${JSON.stringify(line)}\n`).join(''))
    return isPlanning(agent)
  })
  expect(planning).toEqual([true, false, true, false])
})

test.each<[string, Turn['state'] | undefined, object[]]>([
  ['Codex, stopped', 'stopped', [event('task_started'), event('turn_aborted'), event('token_count')]],
  [
    'Codex, resumed by a message',
    'under way',
    [event('task_complete'), event('task_started'), event('item_completed')],
  ],
  ['Claude Code, stopped', 'stopped', [user('Go'), user([{ type: 'text', text: '[Request interrupted by user]' }])]],
  ['Claude Code, working', 'under way', [user('[Request interrupted by user]'), assistant('tool_use')]],
  ['Claude Code, done', 'over', [user('Go'), assistant('end_turn'), system('stop_hook_summary')]],
  [
    'Claude Code, failed service',
    'failed',
    [user('Go'), { ...assistant('stop_sequence', 'API Error: 529'), isApiErrorMessage: true }],
  ],
  [
    'Claude Code, told by a hook to continue',
    'under way',
    [assistant('end_turn'), user('Stop hook feedback: no', { isMeta: true }), system('stop_hook_summary')],
  ],
  [
    'Claude Code, waiting for a subagent',
    'under way',
    [assistant('end_turn'), system('turn_duration', { pendingBackgroundAgentCount: 1 })],
  ],
  ['Claude Code, settings opened while it works', 'under way', [assistant('tool_use'), ...command]],
  [
    'Claude Code, compacted after its turn',
    'over',
    [assistant('end_turn'), user('We spoke of…', { isCompactSummary: true }), ...command],
  ],
  ['Claude Code, cleared', undefined, command],
  ['an empty conversation', undefined, []],
])('returns the latest turn: %s', (_, state, lines) => {
  const file = join(scratchFolder(), 'a.jsonl')
  writeFileSync(file, lines.map((line) => `${JSON.stringify({ ...line, timestamp: 'now' })}\n`).join(''))
  expect(latestTurn(file)).toEqual(state && { state, at: 'now' })
})
