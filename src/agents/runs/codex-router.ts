import { randomUUID } from 'node:crypto'
import { createConnection, type Socket } from 'node:net'
import { objectIn } from '../../../common/json-values.ts'

/** A message to or from the app. */
export type Frame = Record<string, unknown>

interface Question {
  method: keyof typeof VERSIONS
  params: Frame
  waitMs: number
  extra?: Frame
}

/** The app rejects other versions of these methods. */
const VERSIONS = { initialize: 0, 'thread-owner-discovery': 1, 'thread-follower-start-turn': 2 }

/** The message router that connects the windows of the Codex app. Quillo acts like another window. */
export class Router {
  clientId: string = randomUUID()
  readonly connected: Promise<void>
  readonly #socket: Socket
  readonly #waiting = new Map<string, (answer: Frame) => void>()
  #received: Buffer = Buffer.alloc(0)
  /** The reason why the connection has ended. */
  #end: string | undefined

  constructor(path: string) {
    this.#socket = createConnection(path)
    this.connected = new Promise((resolve, reject) => {
      this.#socket.once('connect', resolve).once('error', reject)
    })
    this.#socket.on('data', (chunk) => {
      const { frames, rest } = takeFrames(Buffer.concat([this.#received, chunk]))
      this.#received = rest
      for (const frame of frames) this.#handle(frame)
    })
    this.#socket.on('error', (error) => this.#ended(error.message))
    this.#socket.on('close', () => this.#ended('the Codex app closed the connection'))
  }

  /** Returns the response, or a frame with an `error` if there is none. */
  ask({ method, params, waitMs, extra }: Question): Promise<Frame> {
    if (this.#end !== undefined) return Promise.resolve({ error: this.#end })
    const requestId = randomUUID()
    return new Promise((resolve) => {
      const timer = setTimeout(() => answer({ error: `no answer to ${method}` }), waitMs)
      const answer = (frame: Frame) => {
        clearTimeout(timer)
        this.#waiting.delete(requestId)
        resolve(frame)
      }
      this.#waiting.set(requestId, answer)
      const version = VERSIONS[method]
      this.#write({ type: 'request', requestId, sourceClientId: this.clientId, version, method, params, ...extra })
    })
  }

  close(): void {
    this.#ended('done')
    this.#socket.destroy()
  }

  #handle({ type, requestId, ...frame }: Frame): void {
    // Reply at once: the sender waits for all participants.
    if (type === 'client-discovery-request') {
      this.#write({ type: 'client-discovery-response', requestId, response: { canHandle: false } })
    } else if (type === 'request') {
      this.#write({ type: 'response', requestId, resultType: 'error', error: 'no-handler-for-request' })
    } else if (type === 'response') {
      this.#waiting.get(String(requestId))?.(frame)
    }
  }

  #ended(why: string): void {
    this.#end ??= why
    for (const answer of [...this.#waiting.values()]) answer({ error: this.#end })
  }

  #write(frame: Frame): void {
    const body = Buffer.from(JSON.stringify(frame))
    const length = Buffer.alloc(4)
    length.writeUInt32LE(body.length)
    this.#socket.write(Buffer.concat([length, body]))
  }
}

/**
 * Splits the received bytes into complete frames and the rest. A frame consists of its length and JSON of that many
 * bytes.
 */
export function takeFrames(received: Buffer): { frames: Frame[]; rest: Buffer } {
  const frames: Frame[] = []
  let rest = received
  while (rest.length >= 4) {
    const end = 4 + rest.readUInt32LE()
    if (rest.length < end) break
    frames.push(objectIn(rest.toString('utf8', 4, end)))
    rest = rest.subarray(end)
  }
  return { frames, rest }
}
