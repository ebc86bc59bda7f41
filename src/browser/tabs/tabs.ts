import { jsonIn } from '../../../common/json-values.ts'
import type { BrowserTab } from '../../../common/records/browser.ts'
import type { BrowserPorts } from '../ports.ts'
import { askBrowser } from './ask-browser.ts'

/** The browser's tabs, over its own port. Failures read as a browser that isn't there. */
export interface Tabs {
  /** The newest first. */
  browserTabs(): Promise<BrowserTab[]>
  /** Gives the new tab's id. */
  openTab(url?: string): Promise<string | undefined>
  closeTab(id: string): Promise<void>
  /** Marks a tab as used now by an agent or a viewer. */
  touchTab(id: string): void
  /** An agent does something in a tab now. */
  noteAgent(id: string): void
  /** When an agent last did something in one of these tabs, in milliseconds; 0 for never. */
  agentAt(tabs: readonly BrowserTab[]): number
  /** In milliseconds; undefined for a tab that nobody used since this engine started. */
  tabLastUsed(id: string): number | undefined
}

interface Target {
  id: string
  type: string
  url: string
  title: string
  webSocketDebuggerUrl: string
  faviconUrl?: string
  /** Given by our own holder. */
  openerId?: string
}

/** The browser gives titles as they stand in markup. */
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
      // Another program may hold the port.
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

/** The browser reads a query up to its first "&", and decodes it once. */
export const inQuery = (url: string): string =>
  url.replace(/[%&#]|[^!-~]+/g, (text) => Buffer.from(text).toString('hex').replaceAll(/../g, '%$&'))
