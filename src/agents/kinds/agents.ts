import { AGENT_NAMES, canBeWoken, type WakeableKind } from '../../../common/agent-kinds.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import { claude } from './claude.ts'
import { codex } from './codex.ts'
import type { AgentAdapter, WakeableAgentAdapter } from './contract.ts'
import { cursor } from './cursor.ts'

export const AGENTS: Record<WakeableKind, WakeableAgentAdapter> & Record<AgentKind, AgentAdapter> = {
  claude,
  codex,
  cursor,
}

/** Returns the adapter of an agent that can be resumed in the background, or throws. */
export function wakeable({ kind }: { kind: AgentKind }): WakeableAgentAdapter {
  if (!canBeWoken(kind)) throw new Error(`${AGENT_NAMES[kind]} can't be resumed from outside.`)
  return AGENTS[kind]
}
