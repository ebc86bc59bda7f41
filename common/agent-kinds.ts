/** The agents that Quillo can connect, in the order in which the page offers them. */
export const AGENT_KINDS = ['claude', 'codex', 'cursor'] as const

/** What people call them. */
export const AGENT_NAMES = { claude: 'Claude Code', codex: 'Codex', cursor: 'Cursor' } satisfies Record<
  (typeof AGENT_KINDS)[number],
  string
>

export const isAgentKind = (value: unknown): value is (typeof AGENT_KINDS)[number] =>
  AGENT_KINDS.some((kind) => kind === value)
