import { lookup } from 'node:dns/promises'
import { basename } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { BrowserTab, OtherTab } from '../../../common/records/browser.ts'
import { realPath } from '../../base/files/paths.ts'
import { listenerDir } from './port-folders.ts'
import type { TabOwner } from './tab-owners.ts'

/** A change as the browser needs to know it. */
export interface Change {
  id: string
  /** Its worktree's folder. */
  path: string
  branch: string
}

export interface PlacementNeeds {
  /** The changes under way, the most recently started first. */
  changes(): readonly Change[]
  browserTabs(): Promise<BrowserTab[]>
  tabOwner(id: string): TabOwner | undefined
}

export interface TabsOfChange {
  /** Newest first. */
  tabs: BrowserTab[]
  /** Some tabs of other changes. */
  elsewhere: OtherTab[]
}

/** Which change each of the browser's tabs belongs to. A change sees none of another's. */
export interface Placement {
  /** The browser's tabs, newest first; none while it doesn't run. Looks up anew which servers their pages come from. */
  allTabs(): Promise<BrowserTab[]>
  /** The id of the change that a tab belongs to, as of the last look at all tabs. */
  changeOfTab(tab: string): string | undefined
  /** Whether two folders belong to one change, or are the same. */
  isSameWork(one: string, other: string): boolean
  /** The tabs that belong to a change, and some that don't. */
  tabsOf(change: string | undefined): Promise<TabsOfChange>
  /** The tabs that belong to a change. */
  tabsOfChange(change: string | undefined): Promise<BrowserTab[]>
}

/** A server of this machine, or another. */
interface DevServer {
  /** Where it runs when it is one of this machine. */
  dir?: string
  /** When that was found out, in milliseconds. */
  at: number
  looking: Promise<void>
}

const KNOWN_MS = 15_000
/** A name server may take long to say that it doesn't know a name. */
const LOOK_MS = 1000
const MOST_ELSEWHERE = 8
const DEFAULT_PORTS: Record<string, number> = { 'http:': 80, 'https:': 443 }

export function createPlacement({ changes, browserTabs, tabOwner }: PlacementNeeds): Placement {
  const devByTab = new Map<string, string | undefined>()
  const openers = new Map<string, string>()
  const devByPort = new Map<string, DevServer>()

  const serverOf = (url: string): DevServer | undefined => {
    const address = addressOf(url)
    if (!address) return undefined
    const key = `${address.host}:${address.port}`
    const known = devByPort.get(key)
    if (known && Date.now() - known.at < KNOWN_MS) return known
    // The old answer holds until there is a new one.
    const server: DevServer = { dir: known?.dir, at: Number.POSITIVE_INFINITY, looking: Promise.resolve() }
    server.looking = devDir(address).then((dir) => {
      server.dir = dir
      server.at = Date.now()
    })
    devByPort.set(key, server)
    return server
  }

  const allTabs = async () => {
    const tabs = await browserTabs()
    const servers = tabs.map(({ url }) => serverOf(url))
    const looking = Promise.all(servers.map((server) => server?.looking))
    await Promise.race([looking, wait(LOOK_MS, undefined, { ref: false })])
    devByTab.clear()
    tabs.forEach(({ id }, at) => void devByTab.set(id, servers[at]?.dir))
    openers.clear()
    for (const { id, opener } of tabs) if (opener) openers.set(id, opener)
    return tabs
  }

  const realChanges = () => changes().map(({ id, path, branch }) => ({ id, path: realPath(path), branch }))

  /** Places any number of tabs, and resolves the changes' folders once for all. */
  const placer = () => {
    const real = realChanges()
    // A page to sign in at, say, comes from elsewhere, and belongs to the page that opened it.
    const place = (tab: string): Change | undefined => {
      const opener = openers.get(tab)
      const own = changeOf({ owner: tabOwner(tab), devDir: devByTab.get(tab) }, real)
      return own ?? (opener === undefined ? undefined : place(opener))
    }
    return place
  }

  const tabsOf = async (change: string | undefined) => {
    if (change === undefined) return { tabs: [], elsewhere: [] }
    const all = await allTabs()
    const place = placer()
    const placed = all.map((tab) => ({ tab, on: place(tab.id) }))
    return {
      tabs: placed.filter(({ on }) => on?.id === change).map(({ tab }) => tab),
      elsewhere: placed
        .flatMap(({ tab: { id, url, title }, on }) =>
          on && on.id !== change ? { id, url, title, where: on.branch || basename(on.path) } : [],
        )
        .slice(0, MOST_ELSEWHERE),
    }
  }

  return {
    allTabs,
    changeOfTab: (tab) => placer()(tab)?.id,
    isSameWork(one, other) {
      if (one === other) return true
      const real = realChanges()
      const change = changeForDir(one, real)
      return change !== undefined && change === changeForDir(other, real)
    },
    tabsOf,
    tabsOfChange: async (change) => (await tabsOf(change)).tabs,
  }
}

/** A tab that was put somewhere stays there; else its page's server tells more than who opened it. */
export function changeOf(
  { owner, devDir }: { owner?: TabOwner; devDir?: string },
  changes: readonly Change[],
): Change | undefined {
  if (owner?.pinned) return changeForDir(owner.dir, changes)
  return (devDir && changeForDir(devDir, changes)) || (owner && changeForDir(owner.dir, changes))
}

/** The change whose worktree holds a folder: of nested worktrees, the deepest. All are given by their real paths. */
export function changeForDir(dir: string, changes: readonly Change[]): Change | undefined {
  return changes
    .filter(({ path }) => dir === path || dir.startsWith(`${path}/`))
    .reduce<Change | undefined>((best, each) => (best && best.path.length >= each.path.length ? best : each), undefined)
}

interface Address {
  host: string
  port: number
}

function addressOf(url: string): Address | undefined {
  if (!URL.canParse(url)) return undefined
  const { protocol, hostname, port } = new URL(url)
  const usual = DEFAULT_PORTS[protocol]
  return usual === undefined ? undefined : { host: hostname.replace(/^\[|\]$/g, ''), port: Number(port) || usual }
}

/** The folder in which an address's server runs, when that is on this machine. */
async function devDir({ host, port }: Address): Promise<string | undefined> {
  const addresses = await lookup(host, { all: true }).catch(() => [])
  if (!addresses.some(({ address }) => address.startsWith('127.') || address === '::1')) return undefined
  const dir = await listenerDir(port)
  return dir && realPath(dir)
}
