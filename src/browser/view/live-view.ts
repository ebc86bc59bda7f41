import type { ServerResponse } from 'node:http'
import type { BrowserTab, ViewSize } from '../../../common/records/browser.ts'
import { framePacket, statePacket } from '../../../common/stream-packet.ts'
import { loadPerProcessor } from '../../base/programs/load.ts'
import { type LoadLevel, nextLevel } from './load-level.ts'
import { Viewers } from './viewers.ts'
import { WatchedTab } from './watched-tab.ts'

/** A tab that somebody watches. */
interface LiveTab {
  watched: WatchedTab
  viewers: Viewers
  load: LoadLevel
}

export interface LiveView {
  /** The watched tabs by their id. */
  readonly tabStreams: ReadonlyMap<string, LiveTab>
  /** Streams a tab to one more viewer, whose answer has begun, for as long as they stay. */
  watchTab(tab: BrowserTab, size: ViewSize, viewer: ServerResponse): Promise<void>
  /** Fits the pictures' quality to the machine's load. To be called every 5 s. */
  fitToLoad(): void
}

interface LiveViewNeeds {
  /** How many agents work with a tab. */
  agentsOn(tab: string): number
  /** Gives a tab the size again that its agent gave it. */
  restoreSize(tab: string): void
}

export function createLiveView({ agentsOn, restoreSize }: LiveViewNeeds): LiveView {
  const tabStreams = new Map<string, LiveTab>()

  const open = ({ id, ws }: BrowserTab): LiveTab => {
    const viewers = new Viewers()
    const watched = new WatchedTab(ws, {
      agentLinks: () => agentsOn(id),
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
      // They may have left while their tab was looked up.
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
      // Everybody's stream ends then, and they can try again.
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
