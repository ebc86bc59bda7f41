import type { AgentKind } from '../../common/records/agents.ts'
import type { HookPreview } from '../../common/records/setup.ts'

/** Which agents have our hooks in their settings. */
export const hooksInstalled = (): Record<AgentKind, boolean> => ({ claude: false, codex: false, cursor: false })

/** Which agents are on this machine. */
export const agentsPresent = (): Record<AgentKind, boolean> => ({ claude: false, codex: false, cursor: false })

/** What connecting would add to the agent's settings. */
export const previewHooks = (_kind: AgentKind): HookPreview => ({ file: '', lines: [] })

/** Connects an agent. `after` is a note to show the person then. */
export function installHooks(kind: AgentKind): { file: string; after?: string } {
  throw new Error(`Quillo can't connect ${kind} yet.`)
}

/** Takes our hooks out of the agent's settings. */
export function uninstallHooks(kind: AgentKind): { file: string } {
  throw new Error(`Quillo can't disconnect ${kind} yet.`)
}
