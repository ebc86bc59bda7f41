import type { ServerResponse } from 'node:http'
import type { BrowserTab, ViewSize } from '../../../common/records/browser.ts'
import { statePacket } from '../../../common/stream-packet.ts'
import { TabSession, type TabSessionOptions } from './tab-session.ts'

/** A tab that somebody watches. */
export interface LiveTab {
  session: TabSession
  /** The answers that it is streamed to. */
  viewers: Set<ServerResponse>
}

export interface LiveView {
  /** The watched tabs by their id. */
  tabStreams: Map<string, LiveTab>
  /** Streams a tab to one more viewer, whose answer has begun, for as long as they stay. */
  watchTab(tab: BrowserTab, size: ViewSize, viewer: ServerResponse): Promise<void>
  /** Fits the pictures' quality to the machine's load. To be called every 5 s. */
  fitToLoad(): void
}

export function createLiveView({ agentLinks }: Pick<TabSessionOptions, 'agentLinks'>): LiveView {
  const tabStreams: LiveView['tabStreams'] = new Map()
  return {
    tabStreams,
    async watchTab(tab, size, viewer) {
      const viewers = tabStreams.get(tab.id)?.viewers ?? new Set()
      viewers.add(viewer)
      if (viewers.size > 1) return
      const tell = (packet: Uint8Array) => viewers.forEach((each) => void each.write(packet))
      const session = new TabSession(tab.ws, {
        agentLinks,
        onFrame: () => {},
        onState: (state) => tell(statePacket(state)),
        onClosed() {
          tabStreams.delete(tab.id)
          for (const each of viewers) each.end()
        },
      })
      tabStreams.set(tab.id, { session, viewers })
      viewer.on('close', () => session.close())
      await session.start(size)
    },
    fitToLoad() {},
  }
}
