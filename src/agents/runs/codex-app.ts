import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { createConnection, type Socket } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { objectIn } from '../../base/as-object.ts'
import { messageOf } from '../../base/message-of.ts'

export interface AppMessage {
  /** Codex's own id of the conversation. */
  threadId: string
  text: string
  /** The app starts no second turn for an id it has seen. */
  messageId: string
  socket?: string
  /** How long to wait for the app to accept us, for the window that holds the thread, and for the turn to start. */
  helloMs?: number
  ownerMs?: number
  turnMs?: number
}

export type HandOff =
  | { ok: true; turnId?: string }
  /** `owned`: a window of the app holds the thread, and didn't take the message. */
  | { ok: false; owned: boolean; error: string }

type Frame = Record<string, unknown>

interface Question {
  method: keyof typeof VERSIONS
  params: Frame
  waitMs: number
  /** Further members of the request. */
  extra?: Frame
}

/** The app refuses a method asked for in any other version. */
const VERSIONS = { initialize: 0, 'thread-owner-discovery': 1, 'thread-follower-start-turn': 2 }

/** The app answers that it ran out of time before we stop waiting for it. */
const OWNER_MARGIN_MS = 1000
const TURN_MARGIN_MS = 2000

/** Where Codex keeps its settings and conversations. */
export function codexHome(): string {
  return process.env.CODEX_HOME || join(homedir(), '.codex')
}

/**
 * Has the window of the Codex app that holds a thread open start a turn with the message, as if it had been typed there.
 * Never throws.
 */
export async function sendToCodexApp(message: AppMessage): Promise<HandOff> {
  const { socket = join(codexHome(), 'ipc', 'ipc.sock') } = message
  if (!existsSync(socket)) return failed("the Codex app isn't running")
  const router = new Router(socket)
  try {
    await router.connected
    return await converse(router, message)
  } catch (error) {
    return failed(`couldn't reach the Codex app (${messageOf(error)})`)
  } finally {
    router.close()
  }
}

async function converse(router: Router, message: AppMessage): Promise<HandOff> {
  const { threadId, text, messageId, helloMs = 3000, ownerMs = 12_000, turnMs = 40_000 } = message

  const hello = await router.ask({ method: 'initialize', params: { clientType: 'quillo' }, waitMs: helloMs })
  const clientId = member(hello.result, 'clientId')
  if (!isSuccess(hello) || typeof clientId !== 'string') {
    return failed(`the Codex app didn't accept Quillo (${errorOf(hello)})`)
  }
  router.clientId = clientId

  const owner = await router.ask({
    method: 'thread-owner-discovery',
    params: { hostId: 'local', conversationId: threadId },
    waitMs: ownerMs,
    extra: { timeoutMs: ownerMs - OWNER_MARGIN_MS },
  })
  const targetClientId = owner.handledByClientId
  if (!isSuccess(owner) || !targetClientId) {
    return failed(`the thread isn't open in the Codex app (${errorOf(owner)})`)
  }

  const input = [{ type: 'text', text, text_elements: [] }]
  const turn = await router.ask({
    method: 'thread-follower-start-turn',
    params: { conversationId: threadId, turnStart: { request: { threadId, input, clientUserMessageId: messageId } } },
    waitMs: turnMs,
    extra: { targetClientId, timeoutMs: turnMs - TURN_MARGIN_MS },
  })
  if (!isSuccess(turn)) return failed(`the Codex app didn't start it (${errorOf(turn)})`, true)
  const turnId = member(member(member(turn.result, 'result'), 'turn'), 'id')
  return { ok: true, ...(typeof turnId === 'string' && { turnId }) }
}

/** The app's message router, which its windows talk through. To it we are one window more. */
class Router {
  clientId: string = randomUUID()
  readonly connected: Promise<void>
  readonly #socket: Socket
  readonly #waiting = new Map<string, (answer: Frame) => void>()
  #received: Buffer = Buffer.alloc(0)
  /** Why the connection ended. */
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

  /** The answer, or a failed one that says why there is none. */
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
    // Whoever asks all participants must not wait for us.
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

/** The whole frames in what was received, each a length and so many bytes of JSON, and the rest. */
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

function isSuccess({ resultType }: Frame): boolean {
  return resultType === 'success'
}

function errorOf({ error }: Frame): string {
  return typeof error === 'string' ? error : 'unknown error'
}

function member(value: unknown, name: string): unknown {
  return (value as Frame | null | undefined)?.[name]
}

function failed(error: string, owned = false): HandOff {
  return { ok: false, owned, error }
}
