import { ignoreInGit } from '../git/worktree/own-folder.ts'
import { type AgentHomes, createAgentHomes } from './agent-homes.ts'
import { type Browser, createBrowser } from './browser.ts'
import { createPorts } from './ports.ts'
import { findBrowser } from './program/find-shell.ts'
import { createInstaller, type Installer } from './program/install.ts'
import { createProxy } from './proxy/proxy.ts'
import { type Change, createPlacement, type Placement } from './tabs/placement.ts'
import { createTabOwners, type TabOwners } from './tabs/tab-owners.ts'
import { createTabs, type Tabs } from './tabs/tabs.ts'
import { createUpkeep } from './upkeep.ts'
import { createLiveView, type LiveView } from './view/live-view.ts'

/** The agents' tool creates this folder where it runs. */
const SNAPSHOTS = '.playwright-mcp'

export interface BrowserHost {
  persist: boolean
  /** Most recently started first. */
  changes(): readonly Change[]
}

/** Runs the agents' browser for the engine. */
export interface AgentsBrowser
  extends Pick<AgentHomes, 'noteWorkDir'>,
    Omit<Browser, 'wakeBrowser' | 'restartBrowser'>,
    Pick<Installer, 'installBrowser'>,
    LiveView,
    Omit<Placement, 'isSameWork'>,
    Pick<TabOwners, 'setTabOwner' | 'tabOwner'>,
    Pick<Tabs, 'openTab' | 'closeTab' | 'touchTab' | 'browserTabs' | 'agentAt'> {
  /** Returns the port at which agents reach the browser. */
  agentsPort(): Promise<number>
  /** Starts the browser, and installs it first if necessary. */
  provideBrowser(): Promise<void>
  /** Closes unused tabs, and replaces a browser that an earlier version started. */
  tidyBrowser(now?: number): Promise<void>
}

export function createAgentsBrowser({ persist, changes }: BrowserHost): AgentsBrowser {
  const ports = createPorts()
  let finding: Promise<unknown> | undefined
  const homes = createAgentHomes(persist)
  const installer = createInstaller()
  const tabs = createTabs(ports)
  const owners = createTabOwners(tabs.browserTabs)
  const placement = createPlacement({ changes, ...tabs, ...owners })
  const proxy = createProxy({
    ports,
    ...tabs,
    ...owners,
    ...placement,
    wakeBrowser: () => browser.wakeBrowser(),
    workDir(toolDir) {
      const dir = homes.workDir(toolDir)
      // Ignore the tool's folder before it exists, or it would be listed in the agent's change.
      for (const folder of [toolDir, dir]) ignoreInGit(folder, `${SNAPSHOTS}/`)
      return dir
    },
  })
  const browser: Browser = createBrowser({ ports, ...installer, ...proxy, ...tabs, ...owners })
  const view = createLiveView(proxy)
  return {
    noteWorkDir: homes.noteWorkDir,
    ...installer,
    ...tabs,
    ...owners,
    ...browser,
    ...placement,
    ...view,
    tidyBrowser: createUpkeep({ ...browser, ...proxy, ...placement, ...tabs, ...view }),
    async agentsPort() {
      finding ??= ports.findOwn()
      await finding
      return ports.port
    },
    async provideBrowser() {
      if (findBrowser() !== undefined || (await installer.installBrowser())) await browser.startBrowser()
    },
    leaveBrowser() {
      for (const { watched } of view.tabStreams.values()) watched.close()
      browser.leaveBrowser()
      owners.saveOwners()
    },
  }
}
