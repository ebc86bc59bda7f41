import type { AgentKind } from '../../common/records/agents.ts'

/** Has an agent add our hooks to its own settings. */
export const hooksPrompt = (_kind: AgentKind): string => ''

/**
 * Has one agent connect several: the hooks of some and the browser tool of others. What is not asked for of those `found`
 * counts as connected.
 */
export const setupPrompt = (
  _hooks: readonly AgentKind[],
  _browser: readonly AgentKind[],
  _port: number,
  _found: readonly AgentKind[],
): string => ''
