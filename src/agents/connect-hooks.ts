import type { AgentKind } from '../../common/records/agents.ts'

/** Which agents have our hooks in their settings. */
export const hooksInstalled = (): Record<AgentKind, boolean> => ({ claude: false, codex: false, cursor: false })
