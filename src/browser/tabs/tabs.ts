import { jsonIn } from '../../../common/json-values.ts'
import type { BrowserTab } from '../../../common/records/browser.ts'
import type { BrowserPorts } from '../ports.ts'
import { askBrowser } from './ask-browser.ts'

/** The browser's tabs. If a request fails, the browser counts as not running. */
export interface Tabs {
  /** Newest first. */
  browserTabs(): Promise<BrowserTab[]>
  /** Returns the id of the new tab. */
  openTab(url?: string): Promise<string | undefined>
  closeTab(id: string): Promise<void>
  /** Called when an agent or a viewer uses a tab. */
  touchTab(id: string): void
  /** Called when an agent does something in a tab. */
  noteAgent(id: string): void
  /** Returns when an agent last did something in one of these tabs, in milliseconds, or 0. */
  agentAt(tabs: readonly BrowserTab[]): number
  /** In milliseconds. Undefined if the tab hasn't been used since this engine started. */
  tabLastUsed(id: string): number | undefined
}

interface Target {
  id: string
  type: string
  url: string
  title: string
  webSocketDebuggerUrl: string
  faviconUrl?: string
  /** Only the holder provides this. */
  openerId?: string
}

/** The browser escapes titles as in HTML. */
const ENTITIES: Record<string, string> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&#39;': "'" }

const LIST_MS = 1500
const CHANGE_MS = 3000

export function createTabs(ports: Pick<BrowserPorts, 'browserPort'>): Tabs {
  const touched = new Map<string, number>()
  const byAgents = new Map<string, number>()
  return {
    async browserTabs() {
      const answer = await askBrowser(ports.browserPort, '/json/list', { waitMs: LIST_MS })
      const targets = jsonIn(answer?.text ?? '') as Target[] | undefined
      // Another program may have the port.
      if (!Array.isArray(targets)) return []
      return targets
        .filter(({ type, url }) => type === 'page' && !url.startsWith('devtools://'))
        .map(({ id, url, title, webSocketDebuggerUrl: ws, faviconUrl: favicon, openerId: opener }) => ({
          id,
          url,
          title: title.replace(/&(?:amp|lt|gt|quot|#39);/g, (entity) => ENTITIES[entity]!),
          ws,
          ...(favicon && { favicon }),
          ...(opener && { opener }),
        }))
    },
    async openTab(url = 'about:blank') {
      const answer = await askBrowser(ports.browserPort, `/json/new?${inQuery(url)}`, {
        method: 'PUT',
        waitMs: CHANGE_MS,
      })
      return (jsonIn(answer?.text ?? '') as Target | undefined)?.id
    },
    async closeTab(id) {
      if (!/^[\da-f]+$/i.test(id)) return
      await askBrowser(ports.browserPort, `/json/close/${id}`, { waitMs: CHANGE_MS })
    },
    touchTab: (id) => void touched.set(id, Date.now()),
    noteAgent: (id) => void byAgents.set(id, Date.now()),
    agentAt: (tabs) => Math.max(0, ...tabs.map(({ id }) => byAgents.get(id) ?? 0)),
    tabLastUsed: (id) => touched.get(id),
  }
}

/** The browser reads a query up to the first "&", and decodes it once. */
export const inQuery = (url: string): string =>
  url.replace(/[%&#]|[^!-~]+/g, (text) => Buffer.from(text).toString('hex').replaceAll(/../g, '%$&'))
