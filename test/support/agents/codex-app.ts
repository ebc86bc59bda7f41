import { mkdirSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

export type Frame = Record<string, unknown>

/** The response to a method: these members, none, or a closed connection. */
export type AppAnswer = Frame | 'silent' | 'close'

export interface PlayedCodexApp {
  socket: string
  frames: Frame[]
  /** Sets the response to a method. By default, a window owns every thread and starts every turn. */
  answers(method: string, answer: AppAnswer): void
}

const OWNED: Record<string, AppAnswer> = {
  initialize: { resultType: 'success', result: { clientId: 'client-1' } },
  'thread-owner-discovery': { resultType: 'success', result: {}, handledByClientId: 'window-1' },
  'thread-follower-start-turn': { resultType: 'success', result: { result: { turn: { id: 'turn-1' } } } },
}

/**
 * Runs a mock of the Codex app's message router in `CODEX_HOME` until the test ends. It sends a request of its own
 * before it responds to `thread-owner-discovery`. With `split`, frames arrive in pieces.
 */
export async function playCodexApp({ split = false } = {}): Promise<PlayedCodexApp> {
  const folder = join(process.env.CODEX_HOME || join(homedir(), '.codex'), 'ipc')
  const socket = join(folder, 'ipc.sock')
  const answers = { ...OWNED }
  const frames: Frame[] = []
  const open = new Set<Socket>()

  const server = createServer((client) => {
    open.add(client)
    client.on('error', () => {})
    readFrames(client, async (frame) => {
      frames.push(frame)
      const answer = answers[String(frame.method)]
      if (frame.type !== 'request' || !answer || answer === 'silent') return
      if (answer === 'close') return void client.end()
      const asked =
        frame.method === 'thread-owner-discovery' ? [{ type: 'client-discovery-request', requestId: 'q' }] : []
      const reply = { type: 'response', requestId: frame.requestId, ...answer }
      await write(client, Buffer.concat([...asked, reply].map(frameOf)), split)
    })
  })
  mkdirSync(folder, { recursive: true })
  await new Promise<void>((resolve) => server.listen(socket, resolve))
  onTestFinished(() => {
    for (const client of open) client.destroy()
    return new Promise((resolve) => server.close(() => resolve()))
  })
  return {
    socket,
    frames,
    answers: (method, answer) => {
      answers[method] = answer
    },
  }
}

function frameOf(frame: Frame): Buffer {
  const body = Buffer.from(JSON.stringify(frame))
  const length = Buffer.alloc(4)
  length.writeUInt32LE(body.length)
  return Buffer.concat([length, body])
}

function readFrames(client: Socket, handle: (frame: Frame) => void): void {
  let bytes = Buffer.alloc(0)
  client.on('data', (chunk) => {
    bytes = Buffer.concat([bytes, chunk])
    while (bytes.length >= 4 && bytes.length >= 4 + bytes.readUInt32LE()) {
      const end = 4 + bytes.readUInt32LE()
      handle(JSON.parse(bytes.toString('utf8', 4, end)) as Frame)
      bytes = bytes.subarray(end)
    }
  })
}

async function write(client: Socket, bytes: Buffer, split: boolean): Promise<void> {
  const size = split ? 30 : bytes.length
  for (let at = 0; at < bytes.length; at += size) {
    client.write(bytes.subarray(at, at + size))
    if (split) await new Promise((resolve) => setTimeout(resolve, 1))
  }
}
