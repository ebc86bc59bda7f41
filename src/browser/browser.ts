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

/** Keeps the agents' browser running while it is needed. It outlives the engine, and the next one reuses it. */
export interface Browser {
  /** Starts the browser, unless it is running or isn't installed. Parallel calls share one start. */
  startBrowser(): Promise<BrowserStatus>
  /** Starts the browser if it isn't running. */
  wakeBrowser(): Promise<void>
  /** Stops the browser, even if an earlier engine started it. */
  stopBrowser(): Promise<void>
  browserStatus(): Promise<BrowserStatus>
  /** Whether an earlier engine left a browser that wasn't stopped. Agents still rely on it. */
  wasBrowserOpen(): boolean
  /** Replaces the running browser, and returns how many of its pages were reopened. */
  restartBrowser(): Promise<number>
  /** Disconnects from the browser, which keeps running. */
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
  /** The process that this engine started. */
  let own: ChildProcess | undefined
  /** Why the last start failed, or ''. */
  let failure = ''
  let starting: Promise<BrowserStatus> | undefined
  let ending: Promise<void> | undefined
  let again: NodeJS.Timeout | undefined
  /** Incremented when the browser is stopped, so that a start in progress gives up. */
  let ends = 0
  /** Number of pages that the last start reopened. */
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

  /** Starts the proxy on ports that no other user has. Ends an outdated browser that has the agents' port. */
  const openProxy = async (isOver: () => boolean) => {
    if (await ports.findOwn()) closeProxy()
    if ((await startProxy()) || isOver()) return
    // Another user may have taken the port in the meantime.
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
    // Ignore errors, such as a full disk: the browser is started again on request.
    again = setTimeout(() => void (wanted && startBrowser().catch(() => {})), AGAIN_MS).unref()
  }

  const lastPages = createLastPages({
    ...needs,
    onEnded() {
      // If an earlier engine started the browser, nothing else reports its end.
      if (!own && !failure) startAgain()
    },
  })

  const reopen = async (pages: readonly LastPage[]) => {
    const { browserTabs, openTab, closeTab, touchTab, tabLastUsed, setTabOwner } = needs
    reopened = 0
    // The newest page comes first in both lists, so open it last.
    for (const { url, owner } of pages.toReversed()) {
      const id = await openTab(url)
      if (id === undefined) continue
      reopened++
      if (owner) setTabOwner(id, owner.dir, owner.pinned)
      touchTab(id)
    }
    if (reopened === 0) return
    // Close the new browser's first page. Other tabs may be blank too, but they have been used.
    const blank = (await browserTabs()).filter(({ id, url }) => url === BLANK && tabLastUsed(id) === undefined)
    for (const { id } of blank) await closeTab(id)
  }

  /** Ends the browser, and waits until it is gone, so that the next start doesn't mistake it for its own. */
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
    // Ask only once: after a second signal, the browser ends at once and loses recent sign-ins.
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
      // A busy engine may receive the first answer too late. If the browser is running, the second one is in time.
      return statusOf(app, (await isAlive(ports.browserPort)) || (await isAlive(ports.browserPort)))
    },
    async restartBrowser() {
      await lastPages.notePages()
      const ended = end()
      const before = ends
      await ended
      // The browser was stopped in the meantime.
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
