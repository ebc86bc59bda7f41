import { lookup } from 'node:dns/promises'
import { basename } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { BrowserTab, OtherTab } from '../../../common/records/browser.ts'
import { realPath } from '../../base/files/paths.ts'
import { listenerDir } from './port-folders.ts'
import type { TabOwner } from './tab-owners.ts'

export interface Change {
  id: string
  /** Path of the worktree. */
  path: string
  branch: string
}

export interface PlacementNeeds {
  /** Most recently started first. */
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

/** Determines which change each tab belongs to. */
export interface Placement {
  /** Returns all tabs, newest first, and updates which servers their pages come from. */
  allTabs(): Promise<BrowserTab[]>
  /** Returns the id of the change that a tab belongs to, as of the last call of `allTabs`. */
  changeOfTab(tab: string): string | undefined
  /** Whether two folders are the same, or belong to the same change. */
  isSameWork(one: string, other: string): boolean
  tabsOf(change: string | undefined): Promise<TabsOfChange>
  tabsOfChange(change: string | undefined): Promise<BrowserTab[]>
}

/** A web server on this machine, or elsewhere. */
interface DevServer {
  /** The folder in which it runs, if it is on this machine. */
  dir?: string
  /** When this was determined, in milliseconds. */
  at: number
  looking: Promise<void>
}

const KNOWN_MS = 15_000
/** A name server may take long to reject an unknown name. */
const TIMEOUT_MS = 1000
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
    // Use the old result until there is a new one.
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
    await Promise.race([looking, wait(TIMEOUT_MS, undefined, { ref: false })])
    devByTab.clear()
    tabs.forEach(({ id }, at) => void devByTab.set(id, servers[at]?.dir))
    openers.clear()
    for (const { id, opener } of tabs) if (opener) openers.set(id, opener)
    return tabs
  }

  const realChanges = () => changes().map(({ id, path, branch }) => ({ id, path: realPath(path), branch }))

  /** Resolves the changes' folders only once for any number of tabs. */
  const placer = () => {
    const real = realChanges()
    // Some pages come from another server, for example to sign in. They belong to the page that opened them.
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

/** A pinned tab stays where it is. Otherwise, the server of its page counts more than the agent that opened it. */
export function changeOf(
  { owner, devDir }: { owner?: TabOwner; devDir?: string },
  changes: readonly Change[],
): Change | undefined {
  if (owner?.pinned) return changeForDir(owner.dir, changes)
  return (devDir && changeForDir(devDir, changes)) || (owner && changeForDir(owner.dir, changes))
}

/** Returns the change whose worktree contains a folder, the innermost one if worktrees are nested. Needs real paths. */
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

/** Returns the folder in which a server runs, if it is on this machine. */
async function devDir({ host, port }: Address): Promise<string | undefined> {
  const addresses = await lookup(host, { all: true }).catch(() => [])
  if (!addresses.some(({ address }) => address.startsWith('127.') || address === '::1')) return undefined
  const dir = await listenerDir(port)
  return dir && realPath(dir)
}
