import { browserState, fetchBrowserInfo } from '../../core/engine/browser-info.ts'
import { redraw } from '../../core/state/redraw.ts'
import { pageState } from '../../core/state/state.ts'
import { overlay } from './stream/overlay.ts'
import { activeTab, agentBrowserConnected, agentBrowsing, browserShown, worktreeBrowserTabs } from './stream/tabs.ts'
import { selectTab, stopWatching, watch } from './watching.ts'

const POLL_MS = 3000

/** The change that the tabs belong to. */
let browserForChange: string | null = null

/** What is on show belongs to a change that isn't open any more. */
export const showsOtherChange = () => browserForChange !== null && browserForChange !== pageState.openId

/** Asks anew how the browser stands. `show` is a tab that opened just now. */
export async function refreshBrowser(show?: string): Promise<void> {
  const wasBrowsing = agentBrowsing()
  const changeId = pageState.openId
  if (browserForChange !== changeId) {
    browserForChange = changeId
    browserState.info = undefined
    selectTab(null)
    overlay.reset()
  }
  await fetchBrowserInfo()
  if (pageState.openId !== changeId) return
  // Not before: whoever draws the view while the tab isn't listed yet would let go of it.
  if (show) selectTab(show)
  if (browserShown()) {
    if (!activeTab()) selectTab(worktreeBrowserTabs()[0]?.id ?? null)
    redraw('toolbar')
    redraw('browser')
  } else if (wasBrowsing !== agentBrowsing()) redraw('toolbar')
}

/** Keeps up with the browser while somebody looks at the page. */
export function startRefreshing(): void {
  // A browser allows six connections to an address: a hidden page must not hold one.
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) stopWatching()
    else if (browserShown()) {
      watch()
      void refreshBrowser()
    }
  })
  setInterval(() => {
    if (!document.hidden && pageState.openId && (browserShown() || agentBrowserConnected())) void refreshBrowser()
  }, POLL_MS)
}
