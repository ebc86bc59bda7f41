import type { ServerResponse } from 'node:http'
import type { EngineEvents } from '../../../common/records/engine-events.ts'

export type Send = <K extends keyof EngineEvents>(name: K, data: EngineEvents[K]) => void

/** One server-sent event. JSON writes line breaks as escapes, so the data stays on its line. */
export const eventText: (...event: Parameters<Send>) => string = (name, data) =>
  `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`

// In bytes. Browsers put pages to sleep that nobody looks at, and these read nothing for hours.
const MAX_UNREAD = 64 * 1024 * 1024

/** The event streams that pages hold open. */
export interface EventStreams {
  /**
   * Sends an event to every page. One that has stopped reading is cut off: it connects again when it wakes, and then gets the
   * whole list.
   */
  readonly send: Send
  /** Whether any page is open. */
  hasPages(): boolean
  /** Has a page get all events from now on, until its response is closed. */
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
      // An event that is already on its way must not be written to a stream that has ended.
      pages.clear()
    },
  }
}

/** Runs `run` once at the end of this turn of the event loop, however often it is asked for until then. */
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
