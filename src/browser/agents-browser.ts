import type { BrowserTab, OtherTab } from '../../common/records/browser.ts'
import { type AgentHomes, createAgentHomes } from './agent-homes.ts'
import { createLiveView, type LiveView } from './view/live-view.ts'

/** Where agents reach the browser. */
export const BROWSER_PORT = Number(process.env.QUILLMAP_BROWSER_PORT) || 9333

/** The engine's part that runs the agents' browser. */
export interface AgentsBrowser extends AgentHomes, LiveView {
  /** The browser's tabs, newest first; none while it doesn't run. Looks up anew which change each belongs to. */
  allTabs(): Promise<BrowserTab[]>
  /** The id of the change that a tab belongs to, as of the last look at all tabs. */
  tabSession(tab: string): string | undefined
  /** The tabs that belong to a change. */
  sessionTabs(id: string | undefined): Promise<BrowserTab[]>
  /** Some tabs that belong to other changes. */
  otherTabs(id: string | undefined): Promise<OtherTab[]>
}

export function createAgentsBrowser({ persist }: { persist: boolean }): AgentsBrowser {
  return {
    ...createAgentHomes(persist),
    ...createLiveView({ agentLinks: () => 0 }),
    allTabs: async () => [],
    tabSession: () => undefined,
    sessionTabs: async () => [],
    otherTabs: async () => [],
  }
}
