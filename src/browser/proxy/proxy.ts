import { request as ask, createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { connect, isIP, type Socket } from 'node:net'
import { text } from 'node:stream/consumers'
import { versionOf } from '../tabs/ask-browser.ts'
import { peerDir } from '../tabs/port-folders.ts'
import { type TabBook, watchConnection } from './watch-connection.ts'

export interface ProxyOptions extends TabBook {
  /** Where agents connect. */
  port: number
  /** The browser's own debugging port. */
  browserPort: number
  /** Told in which folder a browser tool runs that connects; gives the one its agent works in. */
  workDir(toolDir: string): string
}

export interface BrowserProxy {
  /** Tells whether it listens: somebody else may hold the port. */
  startProxy(): Promise<boolean>
  /** Ends all connections, too. */
  closeProxy(): void
  /** How many debugging connections of agents are open. */
  agentLinks(): number
}

/** Every answer carries it: without it, the port is held by something else. */
const MARK = 'x-quillmap-proxy'

/** Stands between agents and the browser, passes everything on, and learns which tabs are whose. */
export function createProxy(options: ProxyOptions): BrowserProxy {
  const tunnels = new Set<Socket>()
  let server: Server | undefined
  let listening: Promise<boolean> | undefined

  const listen = () =>
    new Promise<boolean>((resolve) => {
      server = createServer((request, response) => pass(request, response, options))
      server.on('upgrade', (request, client: Socket, first: Buffer) => {
        tunnels.add(client)
        client.once('close', () => tunnels.delete(client))
        tunnel(request, client, first, options)
      })
      server.on('error', () => resolve(false))
      server.on('close', () => resolve(false))
      server.listen(options.port, '127.0.0.1', () => resolve(true)).unref()
    })

  return {
    async startProxy() {
      listening ??= listen()
      const started = listening
      const isListening = await started
      if (!isListening && listening === started) listening = undefined
      return isListening
    },
    closeProxy() {
      const [started, closing] = [listening, server]
      listening = undefined
      // One that only begins to listen can't be closed yet.
      void started?.then(() => {
        closing?.close()
        closing?.closeAllConnections()
      })
      for (const client of tunnels) client.destroy()
    },
    agentLinks: () => tunnels.size,
  }
}

/** Whether a browser of an earlier version, which had no proxy, answers on the agents' port. */
export async function oldLayout(port: number): Promise<boolean> {
  const answer = await versionOf(port)
  return answer !== undefined && !(MARK in answer.headers)
}

function pass(request: IncomingMessage, response: ServerResponse, options: ProxyOptions): void {
  const { method, url = '/', headers } = request
  const refuse = () => void (response.headersSent || response.writeHead(502, { [MARK]: '1' }).end())
  // An error that nobody listens to ends the engine.
  response.on('error', () => {})
  // Asked for at once: the caller may hang up as soon as it has its answer.
  const folder = url.startsWith('/json/new') ? folderOf(request.socket, options) : undefined
  const target = { host: '127.0.0.1', port: options.browserPort, method, path: url, agent: false }
  const asked = ask({ ...target, headers: { ...headers, host: hostFor(headers.host, options) } }, async (answer) => {
    const said = await text(answer).catch(() => undefined)
    if (said === undefined) return refuse()
    if (folder) void folder.then((dir) => claimOpened(said, dir, options))
    const type = answer.headers['content-type'] ?? 'application/json'
    response.writeHead(answer.statusCode ?? 502, { 'content-type': type, [MARK]: '1' }).end(rewrite(said, options))
  })
  asked.on('error', refuse)
  request.on('error', () => asked.destroy())
  request.pipe(asked)
}

/** Puts the agents' port in the place of the browser's own, in the addresses that the browser gives. */
export function rewrite(said: string, { port, browserPort }: Pick<ProxyOptions, 'port' | 'browserPort'>): string {
  return said
    .replaceAll(`127.0.0.1:${browserPort}`, `127.0.0.1:${port}`)
    .replaceAll(`localhost:${browserPort}`, `127.0.0.1:${port}`)
}

/**
 * The `Host` that the browser gets. It refuses names of other machines, since a web page can have its own lead here and would
 * drive the agents' tabs: these go on as they came.
 */
export function hostFor(host: string | undefined, { browserPort }: Pick<ProxyOptions, 'browserPort'>): string {
  const name = host?.replace(/:\d*$/, '').replace(/^\[(.*)\]$/, '$1') ?? 'localhost'
  return isIP(name) || name.toLowerCase() === 'localhost' ? `127.0.0.1:${browserPort}` : (host ?? '')
}

/** A tab that was opened over HTTP. */
function claimOpened(said: string, dir: string | undefined, { setTabOwner }: ProxyOptions): void {
  const [, id] = /"id":\s*"(\w+)"/.exec(said) ?? []
  if (id !== undefined && dir !== undefined) setTabOwner(id, dir)
}

function tunnel(request: IncomingMessage, client: Socket, first: Buffer, options: ProxyOptions): void {
  const browser = connect(options.browserPort, '127.0.0.1')
  const readers = watchConnection(folderOf(client, options), options)
  browser.write(headOf(request, options), 'latin1')
  if (first.length > 0) {
    browser.write(first)
    readers.agent.push(first)
  }
  join(client, browser, (chunk) => readers.agent.push(chunk))
  join(browser, client, (chunk) => readers.browser.push(chunk))
}

/** The request's head as it came, but for two headers. */
function headOf({ method, url, rawHeaders }: IncomingMessage, options: ProxyOptions): string {
  const lines = [`${method} ${url} HTTP/1.1`]
  for (let at = 0; at < rawHeaders.length; at += 2) {
    const [name = '', value = ''] = rawHeaders.slice(at, at + 2)
    // The browser would compress its messages, and we couldn't read them.
    if (name.toLowerCase() === 'sec-websocket-extensions') continue
    lines.push(`${name}: ${name.toLowerCase() === 'host' ? hostFor(value, options) : value}`)
  }
  return `${lines.join('\r\n')}\r\n\r\n`
}

/** Passes on every chunk as it comes, and reads it only then. */
function join(from: Socket, to: Socket, read: (chunk: Buffer) => void): void {
  from.setNoDelay()
  from.on('data', (chunk: Buffer) => {
    if (!to.write(chunk)) {
      from.pause()
      to.once('drain', () => from.resume())
    }
    read(chunk)
  })
  from.on('error', () => to.destroy())
  // What is still on its way arrives.
  from.on('end', () => to.end())
  from.on('close', () => to.destroySoon())
}

const folderOf = async (caller: Socket, { workDir }: ProxyOptions): Promise<string | undefined> => {
  const toolDir = await peerDir(caller)
  return toolDir === undefined ? undefined : workDir(toolDir)
}
