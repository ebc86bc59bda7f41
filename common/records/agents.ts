import type { AGENT_KINDS } from '../agent-kinds.ts'

export type AgentKind = (typeof AGENT_KINDS)[number]

/** An agent's conversation, as listed with a change. */
export interface AgentSession {
  /** The agent kind and the session id, such as "claude:1234". Identifies the conversation. */
  key: string
  kind: AgentKind
  name: string
  /** The agent's own id of the conversation. */
  sessionId: string
  state: 'working' | 'idle'
  /** Set if a working agent waits for the user in its own terminal, for example for a permission. */
  asks?: true
  /** Time of its last event, or when it was registered, in milliseconds. */
  lastSeen: number
  /** Set if the agent has moved to another worktree: that worktree's folder. */
  elsewhere?: string
  /** Set if its subagents have worked in this worktree. */
  byHelper?: true
  /** Time of its latest edit of the current change in this worktree, in milliseconds. */
  changedAt?: number
  /** The same for earlier changes in this worktree, by change name. */
  changedBefore?: Readonly<Record<string, number>>
  /** Set if it only runs for a single prompt, for example for a script. */
  isAside?: true
  /** The agent's process, if known. */
  pid?: number
  /** Time of its last event outside of runs that the engine started, in milliseconds. */
  atHome?: number
}
