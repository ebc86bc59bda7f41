import { browserState, fetchBrowserInfo } from '../../core/engine/browser-info.ts'
import { redraw } from '../../core/state/redraw.ts'
import { pageState } from '../../core/state/state.ts'
import { overlay } from './stream/overlay.ts'
import { activeTab, agentBrowserConnected, agentBrowsing, browserShown, worktreeBrowserTabs } from './stream/tabs.ts'
import { selectTab, stopWatching, watch } from './watching.ts'

const POLL_MS = 3000

/** The change that the tabs belong to. */
let browserForChange: string | null = null

/** Whether the tabs belong to a change that is no longer open. */
export const showsOtherChange = () => browserForChange !== null && browserForChange !== pageState.openId

/** Reloads the state of the browser. `show` is a tab to select once it is listed. */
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
  // Not earlier, because redrawing deselects a tab that isn't listed yet.
  if (show) selectTab(show)
  if (browserShown()) {
    if (!activeTab()) selectTab(worktreeBrowserTabs()[0]?.id ?? null)
    redraw('toolbar')
    redraw('browser')
  } else if (wasBrowsing !== agentBrowsing()) redraw('toolbar')
}

/** Polls the state of the browser while the page is visible. */
export function startRefreshing(): void {
  // Browsers allow six connections per host, so a hidden page must close its stream.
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
