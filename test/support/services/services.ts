import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'

export interface Asked {
  method: string
  /** Includes the query. */
  path: string
  headers: IncomingHttpHeaders
  /** The parsed JSON, or else the text. */
  body: unknown
}

/** Returns a value that is sent as JSON, or a whole `Response`. */
type Answer = (asked: Asked) => unknown

export interface Services {
  url: string
  /** Sets the response to a method and path, such as "POST /auth/v1/otp". All others return 404. */
  on(what: string, answer: Answer): void
  /** Every request so far, the oldest first. */
  asked: Asked[]
}

/**
 * Starts a mock server for everything that the engine uses on the internet: the account backend and the model services.
 * Uses a free port by default, and rejects if the given one is taken.
 */
export async function startServices(port?: number): Promise<Services> {
  const { close, ...services } = await openServices(port)
  onTestFinished(close)
  return services
}

/** The same outside tests. It runs until it is closed. */
export async function openServices(port = 0): Promise<Services & { close(): void }> {
  const answers = new Map<string, Answer>()
  const asked: Asked[] = []
  const server = createServer(async (request, response) => {
    const { method = 'GET', url: path = '/', headers } = request
    const sent = await text(request)
    const entry: Asked = { method, path, headers, body: jsonOr(sent) }
    asked.push(entry)
    const answer = answers.get(`${method} ${path.split('?')[0]}`)
    const result = answer ? await answer(entry) : new Response('', { status: 404 })
    await send(response, result instanceof Response ? result : Response.json(result))
  })
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    on: (what, answer) => void answers.set(what, answer),
    asked,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

async function send(response: ServerResponse, { status, headers, body }: Response): Promise<void> {
  response.writeHead(status, Object.fromEntries(headers))
  try {
    for await (const chunk of body ?? []) await new Promise((sent) => response.write(chunk, sent))
    response.end()
  } catch {
    // The body has failed. Send what was written so far, then close the connection.
    response.socket?.destroySoon()
  }
}

function jsonOr(sent: string): unknown {
  try {
    return JSON.parse(sent)
  } catch {
    return sent
  }
}
