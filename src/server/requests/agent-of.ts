import { AGENT_KINDS } from '../../../common/agent-kinds.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import { oneOf } from './http.ts'
import { Refused } from './route.ts'

/** Returns the agent that a request names. Throws a `Refused` for any other value. */
export function agentOf(value: unknown): AgentKind {
  const kind = oneOf(AGENT_KINDS, value)
  if (!kind) throw new Refused('Unknown agent.')
  return kind
}
