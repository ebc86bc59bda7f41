import { expect, test } from 'vitest'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { queueCommand } from '../kinds/codex.ts'
import { messageId, newConversationCommand, resumeCommand } from './agent-commands.ts'

const session = (kind: AgentSession['kind']): AgentSession => ({
  key: `${kind}:1`,
  kind,
  name: '',
  sessionId: '1',
  state: 'idle',
  lastSeen: 0,
  elsewhere: '/other',
})
const claudeMode = ['--permission-mode', 'acceptEdits', '--allowedTools', 'Bash(~/.quillmap/bin/quillmap:*)']
const codexMode = ['-c', 'sandbox_mode="workspace-write"']

test('keeps the permission checks of agents, and lets them write to the worktree of the comments', () => {
  const resumed = ['claude', 'codex'] as const
  expect(resumed.map((kind) => resumeCommand(session(kind), 'Do it', '/a "b"').args)).toEqual([
    ['-p', 'Do it', '--resume', '1', ...claudeMode, '--add-dir', '/a "b"'],
    [
      'exec',
      'resume',
      ...codexMode,
      '-c',
      String.raw`sandbox_workspace_write.writable_roots=["/a \"b\""]`,
      '1',
      'Do it',
    ],
  ])
  const planning = resumeCommand(session('claude'), 'Do it', '/a', true).args
  expect(planning.slice(4, 6)).toEqual(['--permission-mode', 'plan'])
  expect(resumed.map((kind) => newConversationCommand(kind, 'Do it').args)).toEqual([
    ['-p', 'Do it', ...claudeMode],
    ['exec', ...codexMode, 'Do it'],
  ])
  expect(queueCommand(session('codex'), 'Do it').args).toEqual(['queue', '--thread', '1', '--message', 'Do it'])
})

test('a message keeps its id until the user replies on its comments', () => {
  const comment: Comment = { id: 'abcdef', text: '', target: {}, status: 'open', createdAt: '2026-01-01T00:00:00.000Z' }
  const turn = { text: '', at: '2026-01-02T00:00:00.000Z', kind: 'message' as const }
  const id = messageId([comment])
  expect(id).toMatch(/^quillo-[0-9a-f]{24}$/)
  expect(messageId([{ ...comment, turns: [{ ...turn, by: 'agent' }] }])).toBe(id)
  expect(messageId([{ ...comment, turns: [{ ...turn, by: 'you' }] }])).not.toBe(id)
})
