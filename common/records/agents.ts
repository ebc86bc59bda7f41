import type { AGENT_KINDS } from '../agent-kinds.ts'

export type AgentKind = (typeof AGENT_KINDS)[number]

/** One agent conversation known on a worktree. */
export interface AgentSession {
  /** Kind and session id, joined by a colon: names the conversation everywhere. */
  key: string
  kind: AgentKind
  /** The kind's display name. */
  name: string
  /** The agent's own id of the conversation. */
  sessionId: string
  state: 'working' | 'idle'
  /** When its last event arrived, or when it was attached, in milliseconds. */
  lastSeen: number
  /** On a worktree the conversation has left: the folder of the worktree it works in now. */
  elsewhere?: string
  /** The process of the agent's program, once it is known. */
  pid?: number
  /** When it was last heard of from its own terminal or app, in milliseconds. The engine can have it work elsewhere, too. */
  atHome?: number
}
