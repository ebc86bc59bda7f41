import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.d.ts'
import { WebSocket } from 'ws'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

export type Command = keyof Commands
export type Parameters<M extends Command> = Commands[M]['paramsType'][0]
export type Result<M extends Command> = Commands[M]['returnType']

export type TabEvent = { [E in keyof Events]: { method: E; params: Events[E][0] } }[keyof Events]

interface Answer {
  id: number
  result?: unknown
}

const OPEN_MS = 4000

/** A debugging connection to a tab, or to the browser. */
export class Connection {
  readonly #ws: WebSocket
  readonly #waiting = new Map<number, (result: unknown) => void>()
  #id = 0

  /** Connects to a debugging address immediately. */
  constructor(url: string, { onEvent, onClosed }: { onEvent(event: TabEvent): void; onClosed(): void }) {
    this.#ws = new WebSocket(url, { perMessageDeflate: false, maxPayload: 0 })
    this.#ws.on('message', (text) => {
      const message = JSON.parse(String(text)) as Answer | TabEvent
      if ('method' in message) return onEvent(message)
      this.#waiting.get(message.id)?.(message.result)
      this.#waiting.delete(message.id)
    })
    // A close event follows.
    this.#ws.on('error', () => {})
    this.#ws.on('close', () => {
      for (const answer of this.#waiting.values()) answer(undefined)
      this.#waiting.clear()
      onClosed()
    })
  }

  /** Rejects if the tab can't be reached in time. */
  opened(): Promise<void> {
    return new Promise((resolve, reject) => {
      if (this.#ws.readyState === WebSocket.OPEN) return resolve()
      const fail = () => reject(new Error("The tab can't be reached."))
      const timer = setTimeout(fail, OPEN_MS)
      this.#ws.once('close', fail)
      this.#ws.once('open', () => {
        clearTimeout(timer)
        resolve()
      })
    })
  }

  /** Returns the result of a command, or undefined if it fails or the connection is closed. */
  call<M extends Command>(method: M, params?: Parameters<M>): Promise<Result<M> | undefined> {
    if (this.#ws.readyState !== WebSocket.OPEN) return Promise.resolve(undefined)
    return new Promise((resolve) => {
      this.#id++
      this.#waiting.set(this.#id, resolve as (result: unknown) => void)
      this.#ws.send(JSON.stringify({ id: this.#id, method, params }))
    })
  }

  close(): void {
    this.#ws.close()
  }
}
