import type { ChildProcess } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import type { BrowserStatus } from '../../common/records/browser.ts'
import { createLastPages, type LastPage } from './last-pages.ts'
import type { OwnPorts } from './ports.ts'
import { findBrowser } from './program/find-shell.ts'
import type { Installer } from './program/install.ts'
import { isOpenToAll, isProfileUsed, killProfile, stopLegacyBrowser } from './program/profile-processes.ts'
import { startHolder } from './program/start-holder.ts'
import { type BrowserProxy, oldLayout } from './proxy/proxy.ts'
import { isAlive } from './tabs/ask-browser.ts'
import type { TabOwners } from './tabs/tab-owners.ts'
import type { Tabs } from './tabs/tabs.ts'

export interface BrowserNeeds extends Installer, BrowserProxy, Tabs, TabOwners {
  ports: OwnPorts
}

/** Keeps the agents' one browser running while it is wanted. It outlives the engine: the next one takes it over. */
export interface Browser {
  /** Starts the browser, unless it runs or isn't installed. All who ask meanwhile wait for the same start. */
  startBrowser(): Promise<BrowserStatus>
  /** Has the browser started if it isn't there. */
  wakeBrowser(): Promise<void>
  /** Ends the browser, also one that an earlier engine started. */
  stopBrowser(): Promise<void>
  browserStatus(): Promise<BrowserStatus>
  /** Whether an earlier engine left a browser that nobody stopped: agents still count on it. */
  wasBrowserOpen(): boolean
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
  const { ports, installState, startProxy, closeProxy } = needs
  /** Whether the browser should be kept running. */
  let wanted = false
  /** The process that this engine started and answers for. */
  let own: ChildProcess | undefined
  /** Why it couldn't start; empty when it could, or was ended. */
  let failure = ''
  let starting: Promise<BrowserStatus> | undefined
  let ending: Promise<void> | undefined
  let again: NodeJS.Timeout | undefined
  /** Grows with each end: a start that began before it gives up. */
  let ends = 0
  /** How many pages the last start opened again. */
  let reopened = 0

  const statusOf = (app: string, isRunning: boolean): BrowserStatus =>
    isRunning
      ? { state: 'running', app, port: ports.port }
      : { state: 'stopped', app, ...(failure && { error: failure }) }

  const startBrowser = () => {
    wanted = true
    clearTimeout(again)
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
    if (await isAlive(ports.browserPort)) {
      if (!(await isOpenToAll())) {
        await lastPages.followBrowser()
        return statusOf(app, true)
      }
      await lastPages.notePages()
      await endProfile()
    }
    if (isOver()) return statusOf(app, false)
    const pages = lastPages.takePages()
    const launched = launch(app)
    for (let n = 0; n < TRIES && !isOver() && own === launched; n++) {
      if (await isAlive(ports.browserPort)) {
        await reopen(pages)
        await lastPages.followBrowser()
        return statusOf(app, !isOver())
      }
      await wait(TRY_MS)
    }
    return statusOf(app, false)
  }

  /** On ports of our own. Where a browser of an earlier version holds the agents' port, that one ends. */
  const openProxy = async (isOver: () => boolean) => {
    if (await ports.findOwn()) closeProxy()
    if ((await startProxy()) || isOver()) return
    // Another user may have been quicker.
    if (!(await ports.findOwn())) {
      if (!(await oldLayout(ports.port))) return
      await killProfile()
      await wait(OLD_LAYOUT_MS)
    }
    if (!isOver()) await startProxy()
  }

  const launch = (app: string): ChildProcess => {
    failure = ''
    const launched = startHolder(app, ports.browserPort, (reason) => {
      if (own !== launched) return
      own = undefined
      failure = reason
      if (!failure) startAgain()
    })
    own = launched
    return launched
  }

  const startAgain = () => {
    clearTimeout(again)
    if (!wanted) return
    // It will be asked for again; a full disk, say, mustn't end the engine.
    again = setTimeout(() => void (wanted && startBrowser().catch(() => {})), AGAIN_MS).unref()
  }

  const lastPages = createLastPages({
    ...needs,
    onEnded() {
      // Of one that an earlier engine started, nobody else tells that.
      if (!own && !failure) startAgain()
    },
  })

  /** Shows again what the last browser did. */
  const reopen = async (pages: readonly LastPage[]) => {
    const { browserTabs, openTab, closeTab, touchTab, tabLastUsed, setTabOwner } = needs
    reopened = 0
    // The newest comes first, here as in the browser's own list.
    for (const { url, owner } of pages.toReversed()) {
      const id = await openTab(url)
      if (id === undefined) continue
      reopened++
      if (owner) setTabOwner(id, owner.dir, owner.pinned)
      touchTab(id)
    }
    if (reopened === 0) return
    // Closes the new browser's first page. Other tabs may still be blank as well, but somebody has just used them.
    const blank = (await browserTabs()).filter(({ id, url }) => url === BLANK && tabLastUsed(id) === undefined)
    for (const { id } of blank) await closeTab(id)
  }

  /** Ends the profile's browser, and waits until it is gone: whoever starts one then must not take this for it. */
  const end = () => {
    ends++
    starting = undefined
    lastPages.leave()
    const holder = own
    own = undefined
    ending = endProfile(holder)
    return ending
  }

  const endProfile = async (holder?: ChildProcess) => {
    const isThere = async () => (await isProfileUsed()) || (await isAlive(ports.browserPort))
    // Asked once only: a browser that is asked twice ends at once, and forgets who signed in a moment ago.
    if (!holder?.kill()) await killProfile()
    for (let n = 0; n < END_TRIES && (await isThere()); n++) await wait(TRY_MS)
  }

  return {
    startBrowser,
    async wakeBrowser() {
      if (!lastPages.isFollowing()) await startBrowser()
    },
    async stopBrowser() {
      wanted = false
      closeProxy()
      await end()
      lastPages.forget()
    },
    wasBrowserOpen: lastPages.wasOpen,
    async browserStatus() {
      const app = findBrowser()
      if (app === undefined) return { state: 'missing', ...installState() }
      // While an analysis keeps us busy, an answer may be heard too late: one that runs answers the second time.
      return statusOf(app, (await isAlive(ports.browserPort)) || (await isAlive(ports.browserPort)))
    },
    async restartBrowser() {
      await lastPages.notePages()
      const ended = end()
      const before = ends
      await ended
      // Somebody stopped it meanwhile.
      if (ends !== before) return 0
      await startBrowser()
      return reopened
    },
    leaveBrowser() {
      wanted = false
      ends++
      lastPages.leave()
      closeProxy()
    },
  }
}
