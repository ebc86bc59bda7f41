import type { ServerResponse } from 'node:http'
import type { BrowserTab, ViewSize } from '../../../common/records/browser.ts'
import { framePacket, statePacket } from '../../../common/stream-packet.ts'
import { loadPerProcessor } from '../../base/programs/load.ts'
import { type LoadLevel, nextLevel } from './load-level.ts'
import { Viewers } from './viewers.ts'
import { WatchedTab } from './watched-tab.ts'

interface LiveTab {
  watched: WatchedTab
  viewers: Viewers
  load: LoadLevel
}

export interface LiveView {
  /** The watched tabs by id. */
  readonly tabStreams: ReadonlyMap<string, LiveTab>
  /** Streams a tab to another viewer until they disconnect. Their response must have begun. */
  watchTab(tab: BrowserTab, size: ViewSize, viewer: ServerResponse): Promise<void>
  /** Adapts the quality of the pictures to the machine's load. Must be called every 5 seconds. */
  fitToLoad(): void
}

interface LiveViewNeeds {
  restoreSize(tab: string): void
}

export function createLiveView({ restoreSize }: LiveViewNeeds): LiveView {
  const tabStreams = new Map<string, LiveTab>()

  const open = ({ id, ws }: BrowserTab): LiveTab => {
    const viewers = new Viewers()
    const watched = new WatchedTab(ws, {
      onSizeLeft: () => restoreSize(id),
      onFrame: (image, w, h) => viewers.show(framePacket(w, h, image)),
      onState: (state) => viewers.tell(statePacket(state)),
      onClosed() {
        if (tabStreams.get(id) === live) tabStreams.delete(id)
        viewers.end()
      },
    })
    const live = { watched, viewers, load: { level: 0, calmSince: Date.now() } }
    tabStreams.set(id, live)
    return live
  }

  return {
    tabStreams,
    async watchTab(tab, size, viewer) {
      // The viewer may have disconnected while the tab was looked up.
      if (viewer.destroyed) return
      const known = tabStreams.get(tab.id)
      const live = known ?? open(tab)
      const { watched, viewers } = live
      viewers.add(viewer)
      viewer.once('close', () => {
        viewers.delete(viewer)
        if (viewers.size > 0 || tabStreams.get(tab.id) !== live) return
        tabStreams.delete(tab.id)
        watched.close()
      })
      if (known) {
        if (watched.state.url) viewer.write(statePacket(watched.state))
        return watched.resize(size)
      }
      // This ends the streams of all viewers, who can then try again.
      await watched.start(size).catch(() => watched.close())
    },
    fitToLoad() {
      const [load, now] = [loadPerProcessor(), Date.now()]
      for (const live of tabStreams.values()) {
        live.load = nextLevel(live.load, load, now)
        void live.watched.lighten(live.load.level)
      }
    },
  }
}
