import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.d.ts'
import { objectIn } from '../../../common/json-values.ts'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events
type Command = keyof Commands
type Result<M extends Command> = Commands[M]['returnType']

export type BrowserEvent = { [E in keyof Events]: { method: E; params: Events[E][0] } }[keyof Events]

/** A client that debugs the browser, or one of its pages, as if it were the only one. */
export interface Client {
  tell(message: Buffer): void
  /** Called when the browser or the page is gone. */
  onEnded(): void
}

/** A client's connection to the browser. */
export interface Link {
  /** `message` is JSON, as on a WebSocket connection. */
  send(message: string): void
  close(): void
}

/** The end of each message of a debugging session. */
const SESSION = /^,"sessionId":"([\dA-F]{32})"\}$/
const SESSION_LENGTH = 48
const ATTACHED = '{"method":"Target.attachedToTarget"'
const DETACHED = '{"method":"Target.detachedFromTarget"'

const GONE = { code: -32001, message: 'Session with given id not found.' }

/** Shares a browser's pair of pipes among clients. In a pipe, each message ends with a zero byte. */
export class BrowserPipe {
  readonly #to: Writable
  readonly #onEvent: (event: BrowserEvent) => void
  readonly #waiting = new Map<number, (result: unknown) => void>()
  /** By debugging session. */
  readonly #clients = new Map<string, Client>()
  /** The sessions that represent a client's whole connection. */
  readonly #roots = new Set<string>()
  #begun: Buffer[] = []
  /** Much higher than the ids that clients use. */
  #id = 1e9

  constructor(to: Writable, from: Readable, onEvent: (event: BrowserEvent) => void) {
    this.#to = to
    this.#onEvent = onEvent
    // The end of the browser is reported elsewhere.
    to.on('error', () => {})
    from.on('data', (chunk: Buffer) => this.#read(chunk))
  }

  /** Returns the result of a command, or undefined if it fails. */
  call<M extends Command>(method: M, params?: Commands[M]['paramsType'][0]): Promise<Result<M> | undefined> {
    return new Promise((resolve) => this.#ask(method, params, resolve))
  }

  /** Connects a client to the browser or to a page. Returns undefined if that doesn't exist. */
  link(client: Client, targetId?: string): Promise<Link | undefined> {
    return new Promise((resolve) => {
      // Register the client synchronously, since the browser may send it an event right away.
      const begin = (result: { sessionId: string } | undefined) => {
        if (!result) return resolve(undefined)
        this.#clients.set(result.sessionId, client)
        this.#roots.add(result.sessionId)
        resolve(this.#linkOn(result.sessionId, client))
      }
      if (targetId === undefined) this.#ask('Target.attachToBrowserTarget', undefined, begin)
      else this.#ask('Target.attachToTarget', { targetId, flatten: true }, begin)
    })
  }

  #linkOn(root: string, client: Client): Link {
    return {
      send: (text) => {
        const message = objectIn(text)
        const { id, sessionId = root } = message
        if (this.#clients.has(String(sessionId))) return this.#send({ ...message, sessionId })
        // The browser's error message wouldn't say which client it is for.
        client.tell(Buffer.from(JSON.stringify({ id, error: GONE })))
      },
      close: () => {
        this.#roots.delete(root)
        for (const [session, other] of this.#clients) if (other === client) this.#clients.delete(session)
        void this.call('Target.detachFromTarget', { sessionId: root })
      },
    }
  }

  #ask<M extends Command>(
    method: M,
    params: Commands[M]['paramsType'][0] | undefined,
    then: (result: Result<M> | undefined) => void,
  ): void {
    this.#id++
    this.#waiting.set(this.#id, then as (result: unknown) => void)
    this.#send({ id: this.#id, method, params })
  }

  #send(message: object): void {
    this.#to.write(`${JSON.stringify(message)}\0`)
  }

  #read(chunk: Buffer): void {
    let at = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, at)) {
      const last = chunk.subarray(at, end)
      const message = this.#begun.length === 0 ? last : Buffer.concat([...this.#begun, last])
      this.#begun = []
      at = end + 1
      this.#take(message)
    }
    if (at < chunk.length) this.#begun.push(chunk.subarray(at))
  }

  /** Doesn't parse the messages for clients, since many of them contain pictures. */
  #take(message: Buffer): void {
    const tail = message.length - SESSION_LENGTH
    const [, session] = (tail > 0 && SESSION.exec(message.toString('latin1', tail))) || []
    const client = this.#clients.get(session ?? '')
    if (session === undefined) this.#handle(objectIn(message.toString()))
    if (session === undefined || !client) return
    const start = message.toString('latin1', 0, DETACHED.length)
    if (start.startsWith(ATTACHED)) this.#clients.set(sessionIn(message), client)
    if (start === DETACHED) this.#clients.delete(sessionIn(message))
    if (this.#roots.has(session)) {
      message[tail] = '}'.charCodeAt(0)
      client.tell(message.subarray(0, tail + 1))
    } else client.tell(message)
  }

  /** Handles the messages that aren't for a client. */
  #handle(message: Partial<BrowserEvent> & { id?: number; result?: unknown }): void {
    if (message.id !== undefined) {
      this.#waiting.get(message.id)?.(message.result)
      this.#waiting.delete(message.id)
    } else if (message.method === 'Target.detachedFromTarget') {
      const { sessionId } = message.params as { sessionId: string }
      this.#roots.delete(sessionId)
      this.#clients.get(sessionId)?.onEnded()
    } else this.#onEvent(message as BrowserEvent)
  }
}

const sessionIn = (message: Buffer) =>
  (objectIn(message.toString()) as { params: { sessionId: string } }).params.sessionId
