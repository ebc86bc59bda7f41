import type { AgentSession } from '../../common/records/agents.ts'

/** The engine's part that connects agents and carries comments to them and back. */
export interface AgentBridge {
  /** Whether the conversation can be given comments, and is listed with its change. */
  shown(agent: AgentSession): boolean
  /** Changes whose timed send failed, with when the reviewer last wrote. */
  heldSends: Map<string, number>
  /** Changes whose waiting comments are too old to send unasked. */
  staleSends: Set<string>
}

export function createAgentBridge(): AgentBridge {
  return {
    shown: (agent) => agent.state === 'working',
    heldSends: new Map(),
    staleSends: new Set(),
  }
}
