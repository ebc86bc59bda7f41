import type { BrowserTab, TabState, ViewDevice } from '../../../../common/records/browser.ts'
import { browserState } from '../../../core/engine/browser-info.ts'
import { aidsState } from '../../../core/state/aids-state.ts'
import { readText, writeText } from '../../../core/state/storage.ts'
import { browserDevices } from './input.ts'

const DEVICE = 'quillmap-bv-device'
/** An agent counts as browsing for this long after its last action. */
const ACTIVE_MS = 10_000

const storedDevice = readText(DEVICE)

export const liveState = {
  activeTab: null as string | null,
  /** Undefined until the stream sends it. */
  page: undefined as TabState | undefined,
  inControl: false,
  device: (Object.hasOwn(browserDevices, storedDevice) ? storedDevice : '') as ViewDevice | '',
}

/** Whether the live view replaces the map. */
export const browserShown = (): boolean => aidsState.mainView === 'browser'

export function keepDevice(device: ViewDevice | ''): void {
  liveState.device = device
  writeText(DEVICE, device)
}

export const isPageUrl = (url: string): boolean => /^(?:https?|file):/.test(url)

/** Returns the tabs that show a page, and always includes the watched one. */
export const worktreeBrowserTabs = (): BrowserTab[] =>
  (browserState.info?.tabs ?? []).filter(({ id, url }) => isPageUrl(url) || id === liveState.activeTab)

export const activeTab = (): BrowserTab | undefined =>
  worktreeBrowserTabs().find(({ id }) => id === liveState.activeTab)

export const agentBrowserConnected = (): boolean => Object.values(browserState.info?.connected ?? {}).includes(true)

export const agentBrowsing = (): boolean => Date.now() - (browserState.info?.agentAt ?? 0) < ACTIVE_MS

/** The stream reports a new URL sooner than the list of tabs. */
export const shownUrl = (): string => liveState.page?.url ?? activeTab()?.url ?? ''

export function tabLabel({ title, url }: { title: string; url: string }): string {
  if (title && title !== url) return title
  return isPageUrl(url) ? new URL(url).host || url : 'New tab'
}
