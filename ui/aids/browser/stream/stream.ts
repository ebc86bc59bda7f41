import { engineUrl } from '../../../../common/engine-api.ts'
import type { StreamPacket, TabState, ViewSize } from '../../../../common/records/browser.ts'
import { packetReader } from '../../../../common/stream-packet.ts'
import { openChange } from '../../../core/engine/page-api.ts'

const AGAIN_MS = 1000

export interface StreamEvents {
  state(state: TabState): void
  frame(frame: Extract<StreamPacket, { kind: 'frame' }>): void
  /** Called with true when the connection is lost, and with false when it is established. */
  lost(isLost: boolean): void
}

/** Streams a tab, and reconnects if the stream ends. Returns a function that stops it. */
export function watchTab(tab: string, sizeNow: () => ViewSize, on: StreamEvents): () => void {
  const stop = new AbortController()
  void (async () => {
    while (!stop.signal.aborted) {
      await readStream(tab, sizeNow(), on, stop.signal).catch(() => {})
      if (stop.signal.aborted) return
      on.lost(true)
      await new Promise((resolve) => setTimeout(resolve, AGAIN_MS))
    }
  })()
  return () => stop.abort()
}

async function readStream(tab: string, size: ViewSize, on: StreamEvents, signal: AbortSignal): Promise<void> {
  const { control, ...numbers } = size
  const query = { ...openChange(), tab, ...numbers, ...(control && { control: 'true' }) }
  const answer = await fetch(engineUrl('GET /api/browser/stream', query), { signal })
  if (!answer.ok || !answer.body) return
  on.lost(false)
  const read = packetReader()
  const pieces = answer.body.getReader()
  for (let piece = await pieces.read(); !piece.done; piece = await pieces.read()) {
    for (const packet of read(piece.value)) {
      if (signal.aborted) return
      if (packet.kind === 'state') on.state(packet.state)
      else on.frame(packet)
    }
  }
}
