import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Address } from '../../common/engine-api.ts'
import { keyNotice } from '../ai/models/model-settings.ts'
import { messageOf } from '../base/message-of.ts'
import { openWithSystem } from '../base/programs/opener.ts'
import { Refused } from '../base/refused.ts'
import { isAnalyzed } from '../work/change/worktree-session.ts'
import { createContext, type EngineContext } from './context/context.ts'
import type { EngineOptions, Host } from './context/host.ts'
import { servePage } from './pages/pages.ts'
import { json, TooLarge } from './requests/http.ts'
import { type Call, type ChangeCall, createRouter, unknownChange } from './requests/route.ts'
import { accountRoutes } from './routes/account.ts'
import { agentEventsRoutes } from './routes/agent-events.ts'
import { aiSourceRoutes } from './routes/ai-source.ts'
import { annotateRoutes } from './routes/annotate.ts'
import { assetsRoutes } from './routes/assets.ts'
import { browserRoutes } from './routes/browser.ts'
import { codeRoutes } from './routes/code.ts'
import { commentsRoutes } from './routes/comments.ts'
import { liveViewRoutes } from './routes/live-view.ts'
import { pageNotesRoutes } from './routes/page-notes.ts'
import { reposRoutes } from './routes/repos.ts'
import { reviewCheckoutRoutes, reviewRoutes } from './routes/review.ts'
import { risksRoutes } from './routes/risks.ts'
import { setupRoutes } from './routes/setup.ts'
import { storyRoutes } from './routes/story.ts'
import { walkthroughRoutes } from './routes/walkthrough.ts'
import { workRoutes } from './routes/work.ts'
import { writeEngineFile } from './upkeep/engine-file.ts'
import { startUpkeep } from './upkeep/upkeep.ts'

/**
 * Longer than browsers keep idle connections: a request may hit one that is closing, and each new one means another
 * look-up of the calling user.
 */
const KEEP_ALIVE_MS = 10 * 60_000

/** Routes that don't need an analyzed change. */
const OPEN = {
  ...accountRoutes,
  ...assetsRoutes,
  ...workRoutes,
  ...reviewRoutes,
  ...agentEventsRoutes,
  ...reposRoutes,
  ...browserRoutes,
  ...liveViewRoutes,
  ...annotateRoutes,
  ...pageNotesRoutes,
  ...setupRoutes,
  ...aiSourceRoutes,
}

/** All other routes. The compiler reports addresses without a handler here. */
const ON_A_CHANGE = {
  ...codeRoutes,
  ...storyRoutes,
  ...walkthroughRoutes,
  ...risksRoutes,
  ...commentsRoutes,
  ...reviewCheckoutRoutes,
} satisfies Record<Exclude<Address, keyof typeof OPEN>, unknown>

const answerOpen = createRouter<Call, typeof OPEN>(OPEN)
const answerOnChange = createRouter<ChangeCall, typeof ON_A_CHANGE>(ON_A_CHANGE)

/** The port is in use, most likely by another engine. */
export class PortTaken extends Error {
  readonly port: number

  constructor(port: number) {
    super(
      `Port ${port} is taken. Quillo may already be running at http://localhost:${port}; otherwise start it with --port <n>.`,
    )
    this.port = port
  }
}

export interface Engine extends Pick<Host, 'tracker' | 'token' | 'usage'> {
  server: Server
  /** Resolves to the port once the engine is reachable. Rejects with `PortTaken` if the port is in use. */
  ready: Promise<number>
  /** Ends all streams and background work. The engine file stays until the next engine replaces it. */
  close(): Promise<void>
}

/** Starts an engine, which listens on the loopback addresses only. */
export function serve(options: EngineOptions = {}): Engine {
  const engine = createContext(options)
  const { tracker, token, usage } = engine
  const create = () =>
    createServer({ keepAliveTimeout: KEEP_ALIVE_MS }, (request, response) => void handle(engine, request, response))
  const server = create()
  // Browsers try ::1 first for "localhost". Another user who listens there could pass for this engine.
  const server6 = create()

  const ready = new Promise<number>((resolve, reject) => {
    const fail = (error: NodeJS.ErrnoException) =>
      reject(error.code === 'EADDRINUSE' ? new PortTaken(engine.port) : error)
    const listen = () => {
      server6.once('error', (error: NodeJS.ErrnoException) => {
        // IPv6 may be unavailable.
        if (error.code !== 'EADDRINUSE') return opened()
        // The system chose a port that is free for IPv4 only.
        if (engine.port === 0) return void server.close(listen)
        server.close()
        fail(error)
      })
      server.listen(engine.port, '127.0.0.1', () => server6.listen((server.address() as AddressInfo).port, '::1'))
    }
    const opened = () => {
      const { port } = server.address() as AddressInfo
      if (port !== engine.port) engine.takePort(port)
      // Only now, since an engine that finds its port taken must not replace the running engine's token.
      writeEngineFile(engine)
      const repos = `${tracker.repos.length} ${tracker.repos.length === 1 ? 'repo' : 'repos'}`
      console.log(`[quillmap] watching ${repos} → http://localhost:${port}`)
      const notice = keyNotice()
      if (notice) console.log(`[quillmap] ${notice}`)
      if (engine.open) openWithSystem(`http://localhost:${port}`)
      resolve(port)
    }
    server.once('error', fail)
    server6.once('listening', opened)
    listen()
  })
  // Prevents an unhandled rejection if the caller ignores `ready`.
  ready.catch(() => {})

  const endUpkeep = startUpkeep(engine, () => server.listening)
  tracker.start()

  const close = () =>
    new Promise<void>((resolve) => {
      endUpkeep()
      tracker.stop()
      engine.browser.leaveBrowser()
      engine.texts.endStories()
      engine.endStreams()
      server6.close(() => server.close(() => resolve()))
      // Requests in progress would keep the servers open.
      for (const each of [server, server6]) each.closeAllConnections()
    })
  return { server, tracker, token, usage, ready, close }
}

async function handle(engine: EngineContext, request: IncomingMessage, response: ServerResponse): Promise<void> {
  // Writing to a page that has closed emits an error, which would end the engine without a listener.
  response.on('error', () => {})
  // Prevents pages of other local servers from tricking the user into clicking in an invisible frame.
  response.setHeader('x-frame-options', 'DENY')
  try {
    await route(engine, request, response)
  } catch (error) {
    // The response has started, so it can't become an error. Cutting it off shows the page that it is incomplete.
    if (response.headersSent) return void response.destroy()
    json(response, { error: messageOf(error) }, statusOf(error))
  }
}

function statusOf(error: unknown): number {
  if (error instanceof TooLarge) return 413
  return error instanceof Refused ? error.status : 500
}

async function route(engine: EngineContext, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const url = new URL(request.url ?? '/', 'http://engine')
  const { pathname } = url
  const changeId = url.searchParams.get('s') ?? undefined
  const change = changeId === undefined ? undefined : engine.tracker.get(changeId)
  const call = { engine, request, response, url, changeId, change }

  if (await servePage(call)) return
  if (pathname.startsWith('/api/') && !(await engine.allowed(request))) {
    throw new Refused('Not allowed. Open the URL Quillo printed.', 403)
  }
  // Opening a change gives its analysis priority.
  if (change && pathname === '/api/analysis') {
    engine.tracker.focus(change.id, url.searchParams.get('page') ?? undefined)
  }
  if (await answerOpen(call)) return
  if (pathname.startsWith('/api/account')) {
    throw request.method === 'POST' ? new Refused('Not found.', 404) : new Refused('Use POST.', 405)
  }
  // After a restart, an open page may send a comment before the change is analyzed again.
  if (change && !isAnalyzed(change) && request.method === 'POST') {
    const closed = new AbortController()
    response.once('close', () => closed.abort())
    await engine.tracker.whenAnalyzed(change.id, undefined, closed.signal)
  }
  if (!change || !isAnalyzed(change)) throw unknownChange()
  if (!(await answerOnChange({ ...call, change }))) response.writeHead(404).end('not found')
}
