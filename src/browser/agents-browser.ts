import type { BrowserTab } from '../../common/records/browser.ts'

/** Where agents reach the browser. */
export const BROWSER_PORT = Number(process.env.QUILLMAP_BROWSER_PORT) || 9333

/** The engine's part that runs the agents' browser. */
export interface AgentsBrowser {
  /** The open tabs that belong to a change. */
  sessionTabs(id: string): BrowserTab[]
}

export function createAgentsBrowser(): AgentsBrowser {
  return { sessionTabs: () => [] }
}
