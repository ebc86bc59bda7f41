import type { ServerResponse } from 'node:http'
import type { EngineEvents } from '../../../common/records/engine-events.ts'

export type Send = <K extends keyof EngineEvents>(name: K, data: EngineEvents[K]) => void

/** Formats a server-sent event. JSON escapes line breaks, so the data stays on one line. */
export const eventText: (...event: Parameters<Send>) => string = (name, data) =>
  `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`

// In bytes. Browsers suspend hidden pages, which then read nothing for hours.
const MAX_UNREAD = 64 * 1024 * 1024

export interface EventStreams {
  /**
   * Sends an event to every page. A page that has stopped reading is disconnected; it reconnects when it resumes, and
   * then gets the whole list.
   */
  readonly send: Send
  hasPages(): boolean
  /** Sends all further events to this response until it closes. */
  streamTo(response: ServerResponse): void
  endStreams(): void
}

export function createEventStreams(): EventStreams {
  const pages = new Set<ServerResponse>()
  return {
    send(name, data) {
      if (pages.size === 0) return
      const text = eventText(name, data)
      for (const page of pages) {
        if (page.writableLength > MAX_UNREAD) page.destroy()
        else page.write(text)
      }
    },
    hasPages: () => pages.size > 0,
    streamTo(response) {
      pages.add(response)
      response.on('close', () => pages.delete(response))
    },
    endStreams() {
      for (const page of pages) page.end()
      // Later events must not be written to a stream that has ended.
      pages.clear()
    },
  }
}

/** Returns a function that runs `run` once at the end of this turn of the event loop, however often it is called. */
export function oncePerTurn(run: () => unknown): () => void {
  let asked = false
  return () => {
    if (asked) return
    asked = true
    setImmediate(() => {
      asked = false
      run()
    })
  }
}
