import { request as ask, createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { connect, isIP, type Socket } from 'node:net'
import { text } from 'node:stream/consumers'
import { isOwner } from '../../base/programs/owners.ts'
import type { BrowserPorts } from '../ports.ts'
import { versionOf } from '../tabs/ask-browser.ts'
import { peerDir } from '../tabs/port-folders.ts'
import { type TabBook, type WatchedConnection, watchConnection } from './watch-connection.ts'
import type { WsReader } from './ws-reader.ts'

export interface ProxyOptions extends TabBook {
  ports: BrowserPorts
  wakeBrowser(): Promise<unknown>
  followOwners(changed: () => void): () => void
  /** Called with the folder of a browser tool that connects. Returns the one in which its agent works. */
  workDir(toolDir: string): string
}

export interface BrowserProxy {
  /** Returns whether the proxy is listening. Another program may have the port. */
  startProxy(): Promise<boolean>
  /** Also closes all connections. */
  closeProxy(): void
  /** Returns the number of open debugging connections from agents. */
  agentLinks(): number
  /** Returns how many agents work with a tab. */
  agentsOn(tab: string): number
  /** Restores the size that an agent has set for a tab. */
  restoreSize(tab: string): void
}

/** A header in all responses. Without it, another program has the port. */
const MARK = 'x-quillmap-proxy'

/** Maximum data that may wait for a slow agent, in bytes. */
const MOST_WAITING = 16 * 1024 * 1024
/** An agent's tool that reads nothing for this long is suspended, and would also block other agents' pages. */
const STOPPED_MS = 5000

/** Connects agents with the browser. Detects their tabs, and hides those of other changes from them. */
export function createProxy(options: ProxyOptions): BrowserProxy {
  const tunnels = new Set<Socket>()
  const agents = new Set<WatchedConnection>()
  let server: Server | undefined
  let listening: Promise<boolean> | undefined

  const listen = () =>
    new Promise<boolean>((resolve) => {
      server = createServer(async (request, response) => {
        // An error event without a listener would end the engine.
        response.on('error', () => {})
        if (!(await isOwner(request.socket))) return void response.writeHead(403, { [MARK]: '1' }).end()
        await options.wakeBrowser()
        pass(request, response, options)
      })
      server.on('upgrade', async (request, client: Socket, first: Buffer) => {
        client.on('error', () => {})
        if (!(await isOwner(client))) return void client.end('HTTP/1.1 403 Forbidden\r\n\r\n')
        tunnels.add(client)
        client.once('close', () => tunnels.delete(client))
        const [folder] = await Promise.all([folderOf(client, options), options.wakeBrowser()])
        if (client.destroyed) return
        const agent = tunnel(request, client, first, folder, options)
        agents.add(agent)
        client.once('close', () => agents.delete(agent))
      })
      server.on('error', () => resolve(false))
      server.on('close', () => resolve(false))
      server.listen(options.ports.port, '127.0.0.1', () => resolve(true)).unref()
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
      // The server can't be closed before it is listening.
      void started?.then(() => {
        closing?.close()
        closing?.closeAllConnections()
      })
      for (const client of tunnels) client.destroy()
    },
    agentLinks: () => tunnels.size,
    agentsOn: (tab) => [...agents].filter((agent) => agent.hasTab(tab)).length,
    restoreSize(tab) {
      for (const agent of agents) agent.restoreSize(tab)
    },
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
  // Start this now, since the caller may disconnect as soon as it has its answer.
  const folder = url.startsWith('/json/new') ? folderOf(request.socket, options) : undefined
  const target = { host: '127.0.0.1', port: options.ports.browserPort, method, path: url, agent: false }
  const asked = ask(
    { ...target, headers: { ...headers, host: hostFor(headers.host, options.ports) } },
    async (answer) => {
      const said = await text(answer).catch(() => undefined)
      if (said === undefined) return refuse()
      // Before answering: the caller may then exit, and its folder could no longer be determined.
      if (folder) claimOpened(said, await folder, options)
      const type = answer.headers['content-type'] ?? 'application/json'
      response
        .writeHead(answer.statusCode ?? 502, { 'content-type': type, [MARK]: '1' })
        .end(rewrite(said, options.ports))
    },
  )
  asked.on('error', refuse)
  request.on('error', () => asked.destroy())
  request.pipe(asked)
}

/** Replaces the browser's own port with the agents' port in an answer. */
export function rewrite(said: string, { port, browserPort }: BrowserPorts): string {
  return said
    .replaceAll(`127.0.0.1:${browserPort}`, `127.0.0.1:${port}`)
    .replaceAll(`localhost:${browserPort}`, `127.0.0.1:${port}`)
}

/**
 * Returns the `Host` header for the browser. Names of other hosts are kept, so that the browser rejects them: a web
 * page can make its own name lead here, and would control the agents' tabs.
 */
export function hostFor(host: string | undefined, { browserPort }: Pick<BrowserPorts, 'browserPort'>): string {
  const name = host?.replace(/:\d*$/, '').replace(/^\[(.*)\]$/, '$1') ?? 'localhost'
  return isIP(name) || name.toLowerCase() === 'localhost' ? `127.0.0.1:${browserPort}` : (host ?? '')
}

/** Assigns a tab that was opened over HTTP. */
function claimOpened(said: string, dir: string | undefined, { setTabOwner }: ProxyOptions): void {
  const [, id] = /"id":\s*"(\w+)"/.exec(said) ?? []
  if (id !== undefined && dir !== undefined) setTabOwner(id, dir)
}

function tunnel(
  request: IncomingMessage,
  client: Socket,
  first: Buffer,
  folder: string | undefined,
  options: ProxyOptions,
): WatchedConnection {
  const browser = connect(options.ports.browserPort, '127.0.0.1')
  const toAgent = (bytes: Buffer) => {
    client.write(bytes)
    if (client.writableLength < MOST_WAITING || browser.isPaused()) return
    browser.pause()
    const stopped = setTimeout(() => client.destroy(), STOPPED_MS)
    client.once('drain', () => {
      clearTimeout(stopped)
      browser.resume()
    })
  }
  const watched = watchConnection(folder, options, toAgent, (bytes) => {
    if (browser.write(bytes)) return
    client.pause()
    browser.once('drain', () => client.resume())
  })
  browser.once('close', options.followOwners(watched.ownersChanged))
  browser.write(headOf(request, options), 'latin1')
  if (first.length > 0) watched.agent.push(first)
  join(client, browser, watched.agent)
  join(browser, client, watched.browser)
  return watched
}

function headOf({ method, url, rawHeaders }: IncomingMessage, options: ProxyOptions): string {
  const lines = [`${method} ${url} HTTP/1.1`]
  for (let at = 0; at < rawHeaders.length; at += 2) {
    const [name = '', value = ''] = rawHeaders.slice(at, at + 2)
    // The browser would compress its messages, and the proxy couldn't read them.
    if (name.toLowerCase() === 'sec-websocket-extensions') continue
    lines.push(`${name}: ${name.toLowerCase() === 'host' ? hostFor(value, options.ports) : value}`)
  }
  return `${lines.join('\r\n')}\r\n\r\n`
}

/** Sends one side's data through the reader, which passes it on to the other side. */
function join(from: Socket, to: Socket, reader: WsReader): void {
  from.setNoDelay()
  from.on('data', (chunk: Buffer) => reader.push(chunk))
  from.on('error', () => to.destroy())
  // Still deliver pending data.
  from.on('end', () => {
    reader.end()
    to.end()
  })
  from.on('close', () => to.destroySoon())
}

const folderOf = async (caller: Socket, { workDir }: ProxyOptions): Promise<string | undefined> => {
  const toolDir = await peerDir(caller)
  return toolDir === undefined ? undefined : workDir(toolDir)
}
