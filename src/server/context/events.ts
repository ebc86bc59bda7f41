import type { ServerResponse } from 'node:http'
import type { EngineEvents } from '../../../common/records/engine-events.ts'

export type Send = <K extends keyof EngineEvents>(name: K, data: EngineEvents[K]) => void

/** One server-sent event. JSON writes line breaks as escapes, so the data stays on its line. */
export const eventText: (...event: Parameters<Send>) => string = (name, data) =>
  `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`

// In bytes. Browsers put pages to sleep that nobody looks at, and these read nothing for hours.
const MAX_UNREAD = 64 * 1024 * 1024

/**
 * Sends each event to every page that holds the stream open. One that has stopped reading is cut off: it connects again when
 * it wakes, and then gets the whole list.
 */
export function createSender(clients: ReadonlySet<ServerResponse>): Send {
  return (name, data) => {
    if (clients.size === 0) return
    const text = eventText(name, data)
    for (const client of clients) {
      if (client.writableLength > MAX_UNREAD) client.destroy()
      else client.write(text)
    }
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
