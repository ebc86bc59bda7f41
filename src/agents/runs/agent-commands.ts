import { createHash } from 'node:crypto'
import type { AgentKind, AgentSession } from '../../../common/records/agents.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { cli } from '../../base/state/home.ts'
import { lastAsked } from '../../comments/comment-rules.ts'

/** The agents that the engine can start and resume by itself. */
export type RunnableKind = Exclude<AgentKind, 'cursor'>

export interface CommandLine {
  program: RunnableKind
  args: string[]
}

// The agents' own automatic modes, which keep edits to the worktree. Nothing here ever passes over their permission checks.
const CODEX_MODE = ['-c', 'sandbox_mode="workspace-write"']
const claudeMode = () => ['--permission-mode', 'acceptEdits', '--allowedTools', `Bash(${cli()}:*)`]

/** Goes on with a conversation in the background. One that works elsewhere now may write to this worktree too. */
export function resumeCommand(target: AgentSession, prompt: string, worktree: string): CommandLine {
  const { kind, sessionId, elsewhere } = target
  if (kind === 'codex') {
    const roots = elsewhere ? ['-c', `sandbox_workspace_write.writable_roots=${JSON.stringify([worktree])}`] : []
    return { program: 'codex', args: ['exec', 'resume', ...CODEX_MODE, ...roots, sessionId, prompt] }
  }
  const folders = elsewhere ? ['--add-dir', worktree] : []
  return { program: 'claude', args: ['-p', prompt, '--resume', sessionId, ...claudeMode(), ...folders] }
}

/** Has Codex's background service, which may have the conversation open, go on with it at once and as it was set there. */
export function serviceCommand({ sessionId }: AgentSession, message: string): CommandLine {
  return { program: 'codex', args: ['exec', 'resume', '--remote', 'unix://', sessionId, message] }
}

/** Leaves a message for Codex's background service to run. */
export function queueCommand({ sessionId }: AgentSession, message: string): CommandLine {
  return { program: 'codex', args: ['queue', '--thread', sessionId, '--message', message] }
}

export function newConversationCommand(kind: RunnableKind, prompt: string): CommandLine {
  return kind === 'codex'
    ? { program: 'codex', args: ['exec', ...CODEX_MODE, prompt] }
    : { program: 'claude', args: ['-p', prompt, ...claudeMode()] }
}

/** Tells the hooks of an agent that we run ourselves that its conversation goes on when the program ends. */
export function agentEnvironment(): NodeJS.ProcessEnv {
  return { ...process.env, QUILLMAP_RESUME: '1' }
}

/** Follows from the comments and how they are asked alone, so that the same message sent twice starts one turn. */
export function messageId(comments: readonly Comment[]): string {
  const asked = comments.map((comment) => `${comment.id}:${lastAsked(comment)}`).join(',')
  return `quillo-${createHash('sha256').update(asked).digest('hex').slice(0, 24)}`
}
