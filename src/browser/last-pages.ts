import { existsSync, rmSync } from 'node:fs'
import { asText, objectIn } from '../../common/json-values.ts'
import type { BrowserTab } from '../../common/records/browser.ts'
import { home } from '../base/state/home.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'
import type { BrowserPorts } from './ports.ts'
import { versionOf } from './tabs/ask-browser.ts'
import type { TabOwner } from './tabs/tab-owners.ts'
import { Connection } from './view/connection.ts'

export interface LastPage {
  url: string
  owner?: TabOwner
}

/** Stores the open pages, so that the next browser can restore them after a crash. */
export interface LastPages {
  /** Connects to the running browser, even if another engine started it. */
  followBrowser(): Promise<void>
  /** Whether there is a connection to the browser. */
  isFollowing(): boolean
  /** Disconnects from the browser. */
  leave(): void
  /** Stores the open pages now. */
  notePages(): Promise<void>
  /** Returns the stored pages, and removes them: a page that crashes the browser must not be reopened repeatedly. */
  takePages(): LastPage[]
  /** Whether there was a browser that wasn't stopped. */
  wasOpen(): boolean
  /** Called after the browser was stopped. */
  forget(): void
}

interface LastPagesNeeds {
  ports: BrowserPorts
  browserTabs(): Promise<BrowserTab[]>
  tabOwner(id: string): TabOwner | undefined
  /** Called when the browser has ended. */
  onEnded(): void
}

/** Delay before pages are stored, since a browser that ends closes its pages first. */
const NOTE_MS = 1000
const BLANK = 'about:blank'

export function createLastPages({ ports, browserTabs, tabOwner, onEnded }: LastPagesNeeds): LastPages {
  const file = home('browser-pages.json')
  let connection: Connection | undefined
  let noting: NodeJS.Timeout | undefined
  /** The file's current content. Pages send many events that don't change it, such as new titles. */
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
      // URLs may contain secrets.
      writeJson(file, pages, { mode: 0o600 })
    } catch {
      // Only the next browser needs the file.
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
