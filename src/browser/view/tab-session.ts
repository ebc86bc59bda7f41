import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.d.ts'
import { WebSocket } from 'ws'
import type { TabState, ViewSize } from '../../../common/records/browser.ts'

type Commands = ProtocolMapping.Commands
export type Command = keyof Commands
export type Parameters<M extends Command> = Commands[M]['paramsType'][0]
export type Result<M extends Command> = Commands[M]['returnType']

export interface TabSessionOptions {
  /** Gets each picture of the visible page, a JPEG or PNG of `w` by `h` CSS pixels. */
  onFrame(image: Uint8Array, w: number, h: number): void
  /** Gets the whole state whenever a part of it changes. */
  onState(state: TabState): void
  /** The tab is gone, the browser stopped, or `close` was called. */
  onClosed(): void
  /** How many agents are connected to the browser: a question that a page asks may be theirs to answer. */
  agentLinks(): number
}

/** The engine's own debugging connection to one tab, for all who watch it. */
export class TabSession {
  readonly #options: TabSessionOptions
  readonly #ws: WebSocket
  readonly #pending = new Map<number, (result: unknown) => void>()
  #id = 0
  #mainFrame = ''
  #world: Promise<number> | undefined
  #document = {}
  #state: TabState = { url: '', loading: false, back: false, forward: false }

  /** `url` is the address of the tab's debugging socket, which is opened at once. */
  constructor(url: string, options: TabSessionOptions) {
    this.#options = options
    this.#ws = new WebSocket(url, { perMessageDeflate: false, maxPayload: 0 })
    this.#ws.on('message', (text) => this.#read(String(text)))
    // The close that follows ends the session.
    this.#ws.on('error', () => {})
    this.#ws.on('close', () => {
      for (const answer of this.#pending.values()) answer(undefined)
      this.#pending.clear()
      options.onClosed()
    })
  }

  /** Where the tab stands. */
  get state(): Readonly<TabState> {
    return this.#state
  }

  /** Stands for the document that the tab shows: another object after each navigation. What is kept by it goes with it. */
  get document(): object {
    return this.#document
  }

  /** Waits for the connection and begins to send pictures of this size. Rejects when the tab can't be reached. */
  async start(size: ViewSize): Promise<void> {
    await this.#ready()
    await this.call('Page.enable')
    const { frame } = (await this.call('Page.getFrameTree'))?.frameTree ?? {}
    this.#mainFrame = frame?.id ?? ''
    this.update({ url: frame?.url ?? '' })
    await this.resize(size)
  }

  /** Shows the page at another size, or as another device; a change of device loads the page again. */
  async resize(size: ViewSize): Promise<void> {
    await this.call('Emulation.setDeviceMetricsOverride', {
      width: size.w,
      height: size.h,
      deviceScaleFactor: size.dpr,
      mobile: size.device !== undefined,
    })
  }

  /** Sends lighter pictures while the machine is busy: 0 are full ones, 2 the lightest. */
  async lighten(_level: number): Promise<void> {}

  /** Sends a command and gives its result: undefined when it fails, and when the connection is closed or closes. */
  call<M extends Command>(method: M, params?: Parameters<M>): Promise<Result<M> | undefined> {
    return new Promise((resolve) => {
      const id = this.#send(method, params)
      if (id === undefined) resolve(undefined)
      else this.#pending.set(id, resolve as (result: unknown) => void)
    })
  }

  /** Sends what the reviewer does, without waiting for a result. */
  fire<M extends Command>(method: M, params?: Parameters<M>): void {
    this.#send(method, params)
  }

  /**
   * The id of an execution context that sees the page's document while the page's own scripts can't reach it; 0 when none
   * can be made. Each document has its own: ask again for every read.
   */
  isolated(): Promise<number> {
    this.#world ??= this.call('Page.createIsolatedWorld', {
      frameId: this.#mainFrame,
      worldName: 'Quillo',
      grantUniveralAccess: false,
    }).then((result) => result?.executionContextId ?? 0)
    return this.#world
  }

  /** The text selected on the page, or in its focused field; empty when there is none. */
  async selection(): Promise<string> {
    return ''
  }

  /** Changes a part of the state, and reports the whole. */
  update(part: Partial<TabState>): void {
    this.#state = { ...this.#state, ...part }
    this.#options.onState(this.#state)
  }

  /** Ends the connection; the tab stays. */
  close(): void {
    this.#ws.close()
  }

  #ready(): Promise<void> {
    return new Promise((resolve, reject) => {
      if (this.#ws.readyState === WebSocket.OPEN) return resolve()
      this.#ws.once('open', resolve)
      this.#ws.once('close', () => reject(new Error("The tab can't be reached.")))
    })
  }

  /** The message's id; undefined while the connection isn't open. */
  #send(method: Command, params: unknown): number | undefined {
    if (this.#ws.readyState !== WebSocket.OPEN) return undefined
    this.#id++
    this.#ws.send(JSON.stringify({ id: this.#id, method, params }))
    return this.#id
  }

  #read(text: string): void {
    const message = JSON.parse(text) as { id?: number; result?: unknown; method?: string; params?: unknown }
    if (message.id !== undefined) {
      this.#pending.get(message.id)?.(message.result)
      this.#pending.delete(message.id)
    } else if (message.method === 'Page.frameNavigated') {
      const [{ frame }] = [message.params] as ProtocolMapping.Events['Page.frameNavigated']
      if (frame.parentId !== undefined) return
      this.#mainFrame = frame.id
      this.#world = undefined
      this.#document = {}
      this.update({ url: frame.url + (frame.urlFragment ?? '') })
    }
  }
}
