import type { AgentKind, AgentSession } from '../../common/records/agents.ts'

/** A conversation found on disk, with when it was last written to, in milliseconds. */
export interface StoredConversation {
  kind: Exclude<AgentKind, 'cursor'>
  sessionId: string
  at: number
}

/** Where a conversation is stored; undefined when it isn't. With `fresh`, a miss of a moment ago doesn't count. */
export function transcriptOf(_agent: AgentSession, _options: { fresh?: boolean } = {}): string | undefined {
  return undefined
}

/** Remembers where a conversation's own hook said it is stored. */
export function noteTranscript(_agent: Pick<AgentSession, 'key' | 'sessionId'>, _file: string): void {}

/** The latest conversation on disk that worked in the worktree. */
export function latestSession(_worktree: string): StoredConversation | undefined {
  return undefined
}

/** The end of what the person and the agent said to each other. */
export function chatOf(_agent: AgentSession): string {
  return ''
}
