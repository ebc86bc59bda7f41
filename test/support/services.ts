import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'

export interface Asked {
  method: string
  /** With its query. */
  path: string
  headers: IncomingHttpHeaders
  /** The JSON it held, or its text. */
  body: unknown
}

/** What a service answers: a value as JSON, or a whole `Response`. */
type Answer = (asked: Asked) => unknown

export interface Services {
  url: string
  /** Sets what is answered to a method and path, such as "POST /auth/v1/otp". Anything else gets 404. */
  on(what: string, answer: Answer): void
  /** Every request so far, the oldest first. */
  asked: Asked[]
}

/** One server that plays everything the engine reaches over the internet: the account backend and the model services. */
export async function startServices(): Promise<Services> {
  const answers = new Map<string, Answer>()
  const asked: Asked[] = []
  const server = createServer(async (request, response) => {
    const { method = 'GET', url: path = '/', headers } = request
    const sent = await text(request)
    const entry: Asked = { method, path, headers, body: jsonOr(sent) }
    asked.push(entry)
    const answer = answers.get(`${method} ${path.split('?')[0]}`)
    const result = answer ? await answer(entry) : new Response('', { status: 404 })
    const reply = result instanceof Response ? result : Response.json(result)
    response.writeHead(reply.status, Object.fromEntries(reply.headers))
    for await (const chunk of reply.body ?? []) response.write(chunk)
    response.end()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    on: (what, answer) => void answers.set(what, answer),
    asked,
  }
}

function jsonOr(sent: string): unknown {
  try {
    return JSON.parse(sent)
  } catch {
    return sent
  }
}
