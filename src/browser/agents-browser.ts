import type { BrowserTab } from '../../common/records/browser.ts'

/** The engine's part that runs the agents' browser. */
export interface AgentsBrowser {
  /** The open tabs that belong to a change. */
  sessionTabs(id: string): BrowserTab[]
}

export function createAgentsBrowser(): AgentsBrowser {
  return { sessionTabs: () => [] }
}
