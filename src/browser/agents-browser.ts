import type { BrowserTab } from '../../common/records/browser.ts'
import { type AgentHomes, createAgentHomes } from './agent-homes.ts'

/** Where agents reach the browser. */
export const BROWSER_PORT = Number(process.env.QUILLMAP_BROWSER_PORT) || 9333

/** The engine's part that runs the agents' browser. */
export interface AgentsBrowser extends AgentHomes {
  /** The open tabs that belong to a change. */
  sessionTabs(id: string): BrowserTab[]
}

export function createAgentsBrowser({ persist }: { persist: boolean }): AgentsBrowser {
  return { ...createAgentHomes(persist), sessionTabs: () => [] }
}
