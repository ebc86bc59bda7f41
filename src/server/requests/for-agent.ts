import type { ServerResponse } from 'node:http'
import { AGENT_KINDS } from '../../../common/agent-kinds.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import { json, oneOf } from './http.ts'

/** Responds with the result for the agent that a request names. */
export async function forAgent(
  response: ServerResponse,
  value: unknown,
  result: (kind: AgentKind) => unknown,
): Promise<void> {
  const kind = oneOf(AGENT_KINDS, value)
  if (kind) json(response, await result(kind))
  else json(response, { error: 'Unknown agent.' }, 400)
}
