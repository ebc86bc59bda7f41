import type { BrowserTab, TabState, ViewDevice } from '../../../../common/records/browser.ts'
import { browserState } from '../../../core/engine/browser-info.ts'
import { aidsState } from '../../../core/state/aids-state.ts'
import { readText, writeText } from '../../../core/state/storage.ts'
import { browserDevices } from './input.ts'

const DEVICE = 'quillmap-bv-device'
/** So long after it did something, an agent counts as browsing. */
const ACTIVE_MS = 10_000

const storedDevice = readText(DEVICE)

/** What is watched, and who has it in hand. */
export const liveState = {
  activeTab: null as string | null,
  /** Where the watched tab stands, once its stream has told. */
  page: undefined as TabState | undefined,
  inControl: false,
  device: (Object.hasOwn(browserDevices, storedDevice) ? storedDevice : '') as ViewDevice | '',
}

/** The live view has the map's place. */
export const browserShown = (): boolean => aidsState.mainView === 'browser'

export function keepDevice(device: ViewDevice | ''): void {
  liveState.device = device
  writeText(DEVICE, device)
}

export const isPageUrl = (url: string): boolean => /^(?:https?|file):/.test(url)

/** The change's tabs that show a page, and the one that is watched whatever it shows. */
export const worktreeBrowserTabs = (): BrowserTab[] =>
  (browserState.info?.tabs ?? []).filter(({ id, url }) => isPageUrl(url) || id === liveState.activeTab)

export const activeTab = (): BrowserTab | undefined =>
  worktreeBrowserTabs().find(({ id }) => id === liveState.activeTab)

export const agentBrowserConnected = (): boolean => Object.values(browserState.info?.connected ?? {}).includes(true)

export const agentBrowsing = (): boolean => Date.now() - (browserState.info?.agentAt ?? 0) < ACTIVE_MS

/** The address on show. */
export const shownUrl = (): string => liveState.page?.url ?? activeTab()?.url ?? ''

export function tabLabel({ title, url }: { title: string; url: string }): string {
  if (title && title !== url) return title
  return isPageUrl(url) ? new URL(url).host || url : 'New tab'
}
