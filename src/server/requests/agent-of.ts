import { AGENT_KINDS } from '../../../common/agent-kinds.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import { Refused } from '../../base/refused.ts'
import { oneOf } from './http.ts'

/** Returns the agent that a request names. Throws a `Refused` for any other value. */
export function agentOf(value: unknown): AgentKind {
  const kind = oneOf(AGENT_KINDS, value)
  if (!kind) throw new Refused('Unknown agent.')
  return kind
}
