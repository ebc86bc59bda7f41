import type { Browser } from './browser.ts'
import { browserCurrent } from './program/profile-processes.ts'
import type { BrowserProxy } from './proxy/proxy.ts'
import type { Placement } from './tabs/placement.ts'
import type { Tabs } from './tabs/tabs.ts'
import type { LiveView } from './view/live-view.ts'

export interface UsedTab {
  id: string
  /** Id of the change that the tab belongs to, or ''. */
  worktree: string
  /** In milliseconds. */
  lastUsed: number
  watched: boolean
}

const HOUR_MS = 60 * 60 * 1000
const MINUTE_MS = 60 * 1000

const TAB_IDLE_MS = 3 * HOUR_MS
const TABS_PER_WORKTREE = 8
/** How long a tab must be unused to be closed if its change has enough newer ones. */
const SPARE_MS = 10 * MINUTE_MS
/** How long all tabs must be unused before the browser is replaced. */
const QUIET_MS = 2 * MINUTE_MS

type UpkeepNeeds = Browser & Pick<BrowserProxy, 'agentLinks'> & Placement & Tabs & LiveView

/** Returns a function that closes unused tabs, and replaces a browser with outdated flags when it is idle. */
export function createUpkeep(needs: UpkeepNeeds): (now?: number) => Promise<void> {
  const { browserStatus, allTabs, changeOfTab, tabLastUsed, touchTab, closeTab, tabStreams, agentLinks } = needs
  let upgrading = false

  const isQuiet = (tabs: readonly UsedTab[], now: number) =>
    agentLinks() === 0 && tabStreams.size === 0 && tabs.every(({ lastUsed }) => now - lastUsed > QUIET_MS)

  return async (now = Date.now()) => {
    if (upgrading || (await browserStatus()).state !== 'running') return
    const tabs = (await allTabs()).map(({ id }): UsedTab => {
      const watched = tabStreams.has(id)
      // The first check of a tab counts as use.
      if (watched || tabLastUsed(id) === undefined) touchTab(id)
      return { id, worktree: changeOfTab(id) ?? '', lastUsed: tabLastUsed(id) ?? now, watched }
    })
    const closing = tabsToClose({ tabs, now, idleMs: TAB_IDLE_MS, perWorktree: TABS_PER_WORKTREE })
    for (const id of closing) await closeTab(id)
    if (closing.length > 0) console.log(`[quillmap] closed ${closing.length} browser tab(s) nobody had used lately`)

    if ((await browserCurrent()) || !isQuiet(tabs, now)) return
    upgrading = true
    try {
      const count = await needs.restartBrowser()
      console.log(`[quillmap] restarted the browser with new flags; reopened ${count} tab(s)`)
    } finally {
      upgrading = false
    }
  }
}

export interface TabsToKeep {
  tabs: readonly UsedTab[]
  now: number
  /** How long any tab may be unused, in milliseconds. */
  idleMs: number
  perWorktree: number
}

/** Returns the ids of the tabs to close. One always stays, since the browser ends with its last page. */
export function tabsToClose({ tabs, now, idleMs, perWorktree }: TabsToKeep): string[] {
  const latest = tabs.toSorted((a, b) => b.lastUsed - a.lastUsed)
  const seen = new Map<string, number>()
  const closing = latest.filter(({ worktree, lastUsed, watched }) => {
    const newer = seen.get(worktree) ?? 0
    seen.set(worktree, newer + 1)
    const idle = now - lastUsed
    return !watched && (idle > idleMs || (newer >= perWorktree && idle > SPARE_MS))
  })
  return closing.slice(closing.length === tabs.length ? 1 : 0).map(({ id }) => id)
}
