import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { isIP, type Socket } from 'node:net'
import type { Protocol } from 'devtools-protocol/types/protocol.d.ts'
import { WebSocketServer } from 'ws'
import { isOwner } from '../../base/programs/owners.ts'
import type { BrowserEvent, BrowserPipe, Link } from './pipe.ts'

type Page = Pick<Protocol.Target.TargetInfo, 'targetId' | 'title' | 'url' | 'openerId'>

/** Maximum data that may wait for a client that doesn't read, in bytes. */
const MOST_WAITING = 256 * 1024 * 1024
const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

/** Serves the debugging addresses of a browser, but only to the user who runs it. */
export interface Addresses {
  /** Must be called with all events of the browser. */
  onEvent(event: BrowserEvent): void
  server: Server
}

/** `pipe` is only called for requests. */
export function createAddresses(port: number, pipe: () => BrowserPipe): Addresses {
  const at = `127.0.0.1:${port}`
  /** Ids of the pages, in the order in which they were opened. */
  const came = new Set<string>()
  const entryOf = ({ targetId: id, title, url, openerId }: Page) => ({
    description: '',
    id,
    title: title.replace(/[&<>"']/g, (letter) => ENTITIES[letter]!),
    type: 'page',
    url,
    openerId,
    webSocketDebuggerUrl: `ws://${at}/devtools/page/${id}`,
  })

  /** Returns the pages with their current titles, newest first. */
  const openPages = async () => {
    const { targetInfos = [] } = (await pipe().call('Target.getTargets')) ?? {}
    return [...came].reverse().flatMap((id) => targetInfos.find(({ targetId }) => targetId === id) ?? [])
  }

  const answerTo = async (method: string | undefined, address: string): Promise<object | string | undefined> => {
    const { pathname, search } = new URL(address, `http://${at}`)
    const [, closed] = /^\/json\/close\/(\w+)$/.exec(pathname) ?? []
    if (closed) return (await pipe().call('Target.closeTarget', { targetId: closed })) && 'Target is closing'
    switch (pathname.replace(/\/$/, '')) {
      case '/json/version': {
        const version = await pipe().call('Browser.getVersion')
        return (
          version && {
            Browser: version.product,
            'Protocol-Version': version.protocolVersion,
            'User-Agent': version.userAgent,
            'V8-Version': version.jsVersion,
            webSocketDebuggerUrl: `ws://${at}/devtools/browser/agents`,
          }
        )
      }
      case '/json':
      case '/json/list':
        return (await openPages()).map(entryOf)
      case '/json/new': {
        // Web pages can send GET and POST requests without permission, but not PUT.
        if (method !== 'PUT') return undefined
        const url = decodeURIComponent(search.slice(1)) || 'about:blank'
        const made = await pipe().call('Target.createTarget', { url })
        return made && entryOf({ ...made, title: '', url })
      }
    }
    return undefined
  }

  /** Rejects other users and web pages. A page could use a host name of its own that leads to this address. */
  const isLetIn = ({ socket, headers }: IncomingMessage) => {
    const name = headers.host?.replace(/:\d*$/, '').replace(/^\[(.*)\]$/, '$1') ?? ''
    if (headers.origin !== undefined || !(isIP(name) || name === 'localhost')) return false
    return isOwner(socket)
  }

  const server = createServer(async (request: IncomingMessage, response: ServerResponse) => {
    response.on('error', () => {})
    if (!(await isLetIn(request))) return response.writeHead(403).end()
    const said = await answerTo(request.method, request.url ?? '/').catch(() => undefined)
    if (said === undefined) return response.writeHead(404).end()
    response.writeHead(200, { 'content-type': 'application/json; charset=UTF-8' })
    response.end(typeof said === 'string' ? said : JSON.stringify(said, null, 2))
  })
  // Keep idle connections open, since the caller of each new one must be identified.
  server.keepAliveTimeout = 0

  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 0 })
  server.on('upgrade', async (request, socket: Socket, head) => {
    socket.on('error', () => {})
    const [isKnown, page] = /^\/devtools\/(?:browser|page\/(\w+))/.exec(request.url ?? '') ?? []
    if (!isKnown || !(await isLetIn(request))) return socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
    sockets.handleUpgrade(request, socket, head, (client) => {
      const early: string[] = []
      let link: Link | undefined
      client.on('message', (message) => {
        if (link) link.send(String(message))
        else early.push(String(message))
      })
      client.on('error', () => {})
      client.on('close', () => link?.close())
      const tell = (message: Buffer) => {
        if (client.bufferedAmount > MOST_WAITING) client.terminate()
        else client.send(message, { binary: false })
      }
      void pipe()
        .link({ tell, onEnded: () => client.close() }, page)
        .then((made) => {
          if (!made) return client.close()
          // The client may have disconnected in the meantime.
          if (client.readyState !== client.OPEN) return made.close()
          link = made
          for (const message of early) made.send(message)
        })
    })
  })

  return {
    server,
    onEvent({ method, params }) {
      if (method === 'Target.targetDestroyed') came.delete(params.targetId)
      if (method === 'Target.targetCreated' && params.targetInfo.type === 'page') came.add(params.targetInfo.targetId)
    },
  }
}
