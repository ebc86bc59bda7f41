import { existsSync, rmSync } from 'node:fs'
import { asText, objectIn } from '../../common/json-values.ts'
import type { BrowserTab } from '../../common/records/browser.ts'
import { home } from '../base/state/home.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'
import type { BrowserPorts } from './ports.ts'
import { versionOf } from './tabs/ask-browser.ts'
import type { TabOwner } from './tabs/tab-owners.ts'
import { Connection } from './view/connection.ts'

/** A page that was open in the browser. */
export interface LastPage {
  url: string
  owner?: TabOwner
}

/** What the browser shows, kept so that the next one can show it again: any program may end at any time. */
export interface LastPages {
  /** Follows the running browser, whichever engine started it. */
  followBrowser(): Promise<void>
  /** Whether it is there, as far as we follow it. */
  isFollowing(): boolean
  /** Lets go of it. */
  leave(): void
  /** Notes at once what is open. */
  notePages(): Promise<void>
  /** Gives what was open, and forgets it: a page that ends the browser isn't opened time and again. */
  takePages(): LastPage[]
  /** Whether a browser was there that nobody stopped. */
  wasOpen(): boolean
  /** The browser was stopped. */
  forget(): void
}

interface LastPagesNeeds {
  ports: BrowserPorts
  browserTabs(): Promise<BrowserTab[]>
  tabOwner(id: string): TabOwner | undefined
  /** The browser that is followed has ended. */
  onEnded(): void
}

/** A browser that ends closes its pages first. */
const NOTE_MS = 1000
const BLANK = 'about:blank'

export function createLastPages({ ports, browserTabs, tabOwner, onEnded }: LastPagesNeeds): LastPages {
  const file = home('browser-pages.json')
  let connection: Connection | undefined
  let noting: NodeJS.Timeout | undefined
  /** What stands in the file: pages tell a lot, such as each new title. */
  let written = ''

  const notePages = async () => {
    const tabs = await browserTabs()
    if (tabs.length === 0) return
    const pages = tabs.filter(({ url }) => url && url !== BLANK)
    write(pages.map(({ id, url }) => ({ url, owner: tabOwner(id) })))
  }
  const write = (pages: LastPage[]) => {
    const text = JSON.stringify(pages)
    if (text === written) return
    written = text
    try {
      // Addresses may hold secrets.
      writeJson(file, pages, { mode: 0o600 })
    } catch {
      // Only the next browser would miss it.
    }
  }
  const noteSoon = () => {
    noting ??= setTimeout(() => {
      noting = undefined
      void notePages()
    }, NOTE_MS).unref()
  }
  const leave = () => {
    const left = connection
    connection = undefined
    clearTimeout(noting)
    noting = undefined
    left?.close()
  }

  return {
    async followBrowser() {
      if (connection) return
      const url = asText(objectIn((await versionOf(ports.browserPort))?.text ?? '').webSocketDebuggerUrl)
      if (!url || connection) return
      const following = new Connection(url, {
        onEvent: noteSoon,
        onClosed() {
          if (connection !== following) return
          leave()
          onEnded()
        },
      })
      connection = following
      await following.opened().catch(() => {})
      await following.call('Target.setDiscoverTargets', { discover: true })
    },
    isFollowing: () => connection !== undefined,
    leave,
    notePages,
    takePages() {
      const pages = readJson<LastPage[]>(file, [])
      write([])
      return pages.filter((page) => typeof page?.url === 'string')
    },
    wasOpen: () => existsSync(file),
    forget() {
      written = ''
      rmSync(file, { force: true })
    },
  }
}
