import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import type { BrowserStatus } from '../../common/records/browser.ts'
import { findBrowser } from './program/find-shell.ts'
import type { Installer } from './program/install.ts'
import { launchArguments, profileDir } from './program/launch.ts'
import { isProfileUsed, killProfile, stopLegacyBrowser } from './program/profile-processes.ts'
import { type BrowserProxy, oldLayout } from './proxy/proxy.ts'
import { isAlive } from './tabs/ask-browser.ts'
import type { TabOwners } from './tabs/tab-owners.ts'
import type { Tabs } from './tabs/tabs.ts'

export interface BrowserPorts {
  /** Where agents connect. */
  port: number
  /** The browser's own debugging port. */
  browserPort: number
}

export type BrowserNeeds = BrowserPorts & Installer & BrowserProxy & Tabs & TabOwners

/** Keeps the agents' one browser running while it is wanted. It outlives the engine: the next one takes it over. */
export interface Browser {
  /** Starts the browser, unless it runs or isn't installed. All who ask meanwhile wait for the same start. */
  startBrowser(): Promise<BrowserStatus>
  /** Ends the browser, also one that an earlier engine started. */
  stopBrowser(): Promise<void>
  browserStatus(): Promise<BrowserStatus>
  /** Puts a new browser in the place of the running one, opens its pages again, and tells how many. */
  restartBrowser(): Promise<number>
  /** Lets go of the browser, which runs on. */
  leaveBrowser(): void
}

const AGAIN_MS = 3000
const TRY_MS = 250
const TRIES = 40
const END_TRIES = 20
const OLD_LAYOUT_MS = 500
const BLANK = 'about:blank'

export function createBrowser(needs: BrowserNeeds): Browser {
  const { port, browserPort, installState, startProxy, closeProxy } = needs
  /** Whether the browser should be kept running. */
  let wanted = false
  /** The process that this engine started and answers for. */
  let own: ChildProcess | undefined
  let starting: Promise<BrowserStatus> | undefined
  let ending: Promise<void> | undefined
  /** Grows with each end: a start that began before it gives up. */
  let ends = 0

  const statusOf = (app: string, isRunning: boolean): BrowserStatus =>
    isRunning ? { state: 'running', app, port } : { state: 'stopped', app }

  const startBrowser = () => {
    wanted = true
    if (!starting) {
      const start = startOnce().finally(() => {
        if (starting === start) starting = undefined
      })
      starting = start
    }
    return starting
  }

  const startOnce = async (): Promise<BrowserStatus> => {
    const before = ends
    const isOver = () => ends !== before
    await ending
    await stopLegacyBrowser()
    const app = findBrowser()
    if (app === undefined) return { state: 'missing', ...installState() }
    if (!isOver()) await openProxy(isOver)
    if (isOver()) return statusOf(app, false)
    if (await isAlive(browserPort)) return statusOf(app, true)
    if (isOver()) return statusOf(app, false)
    const launched = launch(app)
    for (let n = 0; n < TRIES && !isOver() && own === launched; n++) {
      if (await isAlive(browserPort)) return statusOf(app, !isOver())
      await wait(TRY_MS)
    }
    return statusOf(app, false)
  }

  /** Where a browser of an earlier version holds the agents' port, that one ends. */
  const openProxy = async (isOver: () => boolean) => {
    if ((await startProxy()) || isOver() || !(await oldLayout(port))) return
    await killProfile()
    await wait(OLD_LAYOUT_MS)
    if (!isOver()) await startProxy()
  }

  const launch = (app: string): ChildProcess => {
    mkdirSync(profileDir(), { recursive: true })
    // In a group of its own, so that the agents' pages stay when the engine ends.
    const child = spawn(app, launchArguments(browserPort), { detached: true, stdio: 'ignore' })
    own = child
    child.unref()
    const forget = () => {
      if (own === child) own = undefined
    }
    child.on('error', forget)
    child.on('exit', () => {
      if (own === child && wanted) setTimeout(startAgain, AGAIN_MS).unref()
      forget()
    })
    return child
  }

  const startAgain = () => {
    // It will be asked for again; a full disk, say, mustn't end the engine.
    if (wanted) startBrowser().catch(() => {})
  }

  /** Ends the profile's browser, and waits until it is gone: whoever starts one then must not take this for it. */
  const end = () => {
    ends++
    starting = undefined
    own?.kill()
    own = undefined
    ending = (async () => {
      await killProfile()
      const isThere = async () => (await isProfileUsed()) || (await isAlive(browserPort))
      for (let n = 0; n < END_TRIES && (await isThere()); n++) await wait(TRY_MS)
    })()
    return ending
  }

  return {
    startBrowser,
    async stopBrowser() {
      wanted = false
      closeProxy()
      await end()
    },
    async browserStatus() {
      const app = findBrowser()
      if (app === undefined) return { state: 'missing', ...installState() }
      // While an analysis keeps us busy, an answer may be heard too late: one that runs answers the second time.
      return statusOf(app, (await isAlive(browserPort)) || (await isAlive(browserPort)))
    },
    async restartBrowser() {
      const { browserTabs, openTab, closeTab, touchTab, tabLastUsed, tabOwner, setTabOwner } = needs
      const open = (await browserTabs()).filter(({ url }) => url && url !== BLANK)
      const pages = open.map(({ id, url }) => ({ url, owner: tabOwner(id) }))
      const ended = end()
      const before = ends
      await ended
      // Somebody stopped it meanwhile.
      if (ends !== before) return 0
      await startBrowser()
      let count = 0
      for (const { url, owner } of pages) {
        const id = await openTab(url)
        if (id === undefined) continue
        count++
        if (owner) setTabOwner(id, owner.dir, owner.pinned)
        touchTab(id)
      }
      // The new browser's first page. What was opened just now may still be blank as well, but it was used.
      const blank = (await browserTabs()).filter(({ id, url }) => url === BLANK && tabLastUsed(id) === undefined)
      if (count > 0) for (const { id } of blank) await closeTab(id)
      return count
    },
    leaveBrowser() {
      wanted = false
      ends++
      closeProxy()
    },
  }
}
