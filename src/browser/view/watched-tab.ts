import { setTimeout as wait } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol/types/protocol.d.ts'
import type { TabState, ViewSize } from '../../../common/records/browser.ts'
import { type Command, Connection, type Parameters, type Result, type TabEvent } from './connection.ts'
import { evaluate } from './evaluate.ts'
import { Frames } from './frames.ts'
import { selectedText } from './selected-text.ts'
import { DEVICE_UA, viewSize } from './view-size.ts'

export interface WatchedTabOptions {
  /** Gets each picture of the visible page, a JPEG or PNG of `w` by `h` CSS pixels. */
  onFrame(image: Uint8Array, w: number, h: number): void
  /** Gets the whole state whenever a part of it changes. */
  onState(state: TabState): void
  /** The tab is gone, the browser stopped, or `close` was called. */
  onClosed(): void
  /** The page's size is no longer ours: it may have had another one from an agent. */
  onSizeLeft(): void
  /** How many agents work with the tab: a question that a page asks may be theirs to answer. */
  agentLinks(): number
}

/** The quality of JPEGs by the level of the machine's load. */
const QUALITY = [85, 75, 60]
/** Pictures are at most this much larger than the page, whatever the device. */
const MOST_SCALE = 2
const TURN_MS = 2000
/** A question that a page asks this soon after the reviewer did something is about that. */
const ASKED_MS = 1000
const HISTORY_TRIES = 6
const HISTORY_PAUSE_MS = 50

/** The engine's own debugging connection to one tab, for all who watch it. */
export class WatchedTab {
  readonly #options: WatchedTabOptions
  readonly #connection: Connection
  readonly #frames: Frames
  #isStarted = false
  #mainFrame = ''
  #world: Promise<number> | undefined
  #document = {}
  #state: TabState = { url: '', loading: false, back: false, forward: false }
  /** Another object for each reading of the history: an answer counts only if no later reading has begun. */
  #reading = {}
  #size = viewSize({})
  #device: ViewSize['device']
  /** Whether the page has the size that the reviewer wants. */
  #hasSize = false
  /** Pictures and sizes wait for one another. */
  #turn: Promise<unknown> = Promise.resolve()
  #desktopUa = ''
  #level = 0
  /** When the reviewer last did something, in milliseconds. */
  #inputAt = 0
  /** What the page asks and waits for. */
  #question: Protocol.Page.DialogType | undefined

  /** `url` is the address of the tab's debugging socket, which is opened at once. */
  constructor(url: string, options: WatchedTabOptions) {
    this.#options = options
    this.#frames = new Frames({
      onFrame: options.onFrame,
      capture: () => this.picture(),
    })
    this.#connection = new Connection(url, {
      onEvent: (event) => this.#hear(event),
      onClosed: () => {
        this.#frames.stop()
        options.onClosed()
      },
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
    this.#size = size
    await this.#connection.opened()
    void this.call('Inspector.enable')
    // While the page asks something, no answer comes.
    await this.call('Page.enable')
    const [tree, browser] = await Promise.all([this.call('Page.getFrameTree'), this.call('Browser.getVersion')])
    this.#mainFrame = tree?.frameTree.frame.id ?? ''
    this.#desktopUa = browser?.userAgent.replace('HeadlessChrome', 'Chrome') ?? ''
    await this.#readHistory()
    this.#isStarted = true
    await this.#fit()
  }

  /** Shows the page at another size, or as another device; a change of device loads the page again. */
  async resize(size: ViewSize): Promise<void> {
    this.#size = size
    if (this.#isStarted) await this.#fit()
  }

  /** Sends lighter pictures while the machine is busy: 0 are full ones, 2 the lightest. */
  async lighten(level: number): Promise<void> {
    if (level === this.#level) return
    this.#level = level
    this.#frames.isSharp = level < 2
    await this.resize(this.#size)
  }

  /** Sends a command and gives its result: undefined when it fails, and when the connection is closed or closes. */
  call<M extends Command>(method: M, params?: Parameters<M>): Promise<Result<M> | undefined> {
    return this.#connection.call(method, params)
  }

  /**
   * Does what the reviewer wants, after answering what the page asks: they can't see it, and it holds everything back. Until
   * the page has answered us it may be asking an agent something, and going elsewhere would end the whole browser.
   */
  async fire<M extends Command>(method: M, params?: Parameters<M>): Promise<Result<M> | undefined> {
    if (!this.#isStarted) return undefined
    this.#inputAt = Date.now()
    this.#answerQuestion()
    return this.call(method, params)
  }

  /**
   * The id of an execution context that sees the page's document while the page's own scripts can't reach it; 0 when none
   * can be made. Each document has its own: ask again for every read.
   */
  isolated(): Promise<number> {
    if (this.#world) return this.#world
    const world = { frameId: this.#mainFrame, worldName: 'Quillo', grantUniveralAccess: false }
    const making = this.call('Page.createIsolatedWorld', world).then((made) => {
      // The next to ask tries again.
      if (!made && this.#world === making) this.#world = undefined
      return made?.executionContextId ?? 0
    })
    this.#world = making
    return making
  }

  /** The text selected on the page, or in its focused field; empty when there is none. */
  async selection(): Promise<string> {
    this.#answerQuestion()
    return (await evaluate(this, selectedText)) ?? ''
  }

  /** A picture of the visible page, or of a part of the page: a PNG in Base64. */
  async picture(clip?: Protocol.Page.Viewport): Promise<string | undefined> {
    const wanted = { format: 'png', captureBeyondViewport: false, ...(clip && { clip }) } as const
    return (await this.#inTurn(() => this.call('Page.captureScreenshot', wanted)))?.data
  }

  /** Changes a part of the state, and reports the whole. */
  update(part: Partial<TabState>): void {
    this.#state = { ...this.#state, ...part }
    this.#options.onState(this.#state)
  }

  /** Ends the connection; the tab stays, in the size that it had. */
  close(): void {
    if (this.#hasSize) void this.#leaveSize().finally(() => this.#connection.close())
    else this.#connection.close()
  }

  /**
   * Both change how the browser lays the page out for a moment: side by side, the page would stay distorted. A page that asks
   * something answers nothing, and holds nobody up for long.
   */
  #inTurn<T>(task: () => Promise<T>): Promise<T> {
    const done = this.#turn.then(task)
    this.#turn = Promise.race([done, this.#turn.then(() => wait(TURN_MS, undefined, { ref: false }))])
    return done
  }

  #hear({ method, params }: TabEvent): void {
    switch (method) {
      case 'Page.screencastFrame':
        // At once, whatever becomes of it: the browser waits for this.
        void this.call('Page.screencastFrameAck', { sessionId: params.sessionId })
        this.#frames.take(params, this.#inputAt)
        return
      case 'Page.frameStartedLoading':
      case 'Page.frameStoppedLoading':
        if (params.frameId === this.#mainFrame) this.update({ loading: method === 'Page.frameStartedLoading' })
        return
      case 'Page.frameNavigated': {
        const { id, parentId, url, urlFragment = '', unreachableUrl } = params.frame
        if (parentId !== undefined) return
        this.#mainFrame = id
        this.#world = undefined
        this.#document = {}
        this.#frames.forgetBlinking()
        this.#state = { ...this.#state, trouble: unreachableUrl === undefined ? undefined : 'unreachable' }
        return void this.#readHistory(unreachableUrl ?? url + urlFragment)
      }
      case 'Inspector.targetCrashed':
        this.update({ trouble: 'crashed', loading: false })
        return
      case 'Page.navigatedWithinDocument':
        if (params.frameId === this.#mainFrame) void this.#readHistory(params.url)
        return
      case 'Page.javascriptDialogOpening':
        this.#question = params.type
        if (Date.now() - this.#inputAt < ASKED_MS || this.#options.agentLinks() === 0) this.#answerQuestion()
        return
      case 'Page.javascriptDialogClosed':
        this.#question = undefined
    }
  }

  /** Answers as the browser does by itself when nobody is connected to the tab. */
  #answerQuestion(): void {
    if (!this.#question) return
    void this.call('Page.handleJavaScriptDialog', { accept: this.#question === 'beforeunload' })
    this.#question = undefined
  }

  /** The page has the size that is wanted last. */
  #fit(): Promise<void> {
    return this.#inTurn(async () => {
      const { w, h, dpr, device, control } = this.#size
      const mobile = device !== undefined
      const isOurs = mobile || control === true
      if (!isOurs) await this.#leaveSize()
      this.#frames.expect(isOurs ? this.#size : undefined)
      if (isOurs) {
        this.#hasSize = true
        void this.call('Emulation.setDeviceMetricsOverride', { width: w, height: h, deviceScaleFactor: dpr, mobile })
      }
      const isOther = device !== this.#device
      if (isOther) {
        this.#device = device
        const configuration = mobile ? 'mobile' : 'desktop'
        void this.call('Emulation.setUserAgentOverride', { userAgent: device ? DEVICE_UA[device] : this.#desktopUa })
        void this.call('Emulation.setTouchEmulationEnabled', { enabled: mobile, maxTouchPoints: mobile ? 5 : 1 })
        void this.call('Emulation.setEmitTouchEventsForMouse', { enabled: mobile, configuration })
      }
      const scale = Math.min(dpr, MOST_SCALE)
      void this.call('Page.stopScreencast')
      await this.call('Page.startScreencast', {
        format: 'jpeg',
        quality: QUALITY[this.#level],
        maxWidth: Math.round(w * scale),
        maxHeight: Math.round(h * scale),
        everyNthFrame: 1,
      })
      // Servers send phones other pages. Not before: of a page that loads when pictures are asked for, sometimes none comes.
      if (isOther && /^https?:/.test(this.#state.url)) void this.fire('Page.reload')
    })
  }

  /** Gives the page back the size that it had before the reviewer used it. */
  async #leaveSize(): Promise<void> {
    if (!this.#hasSize) return
    this.#hasSize = false
    await this.call('Emulation.clearDeviceMetricsOverride')
    this.#options.onSizeLeft()
  }

  /** With the address of a navigation, which the browser's history may not know for a moment. */
  async #readHistory(address?: string): Promise<void> {
    const reading = {}
    this.#reading = reading
    if (address !== undefined) this.update({ url: address })
    for (let tried = 1; ; tried++) {
      const { currentIndex = 0, entries = [] } = (await this.call('Page.getNavigationHistory')) ?? {}
      if (reading !== this.#reading) return
      const current = entries[currentIndex]?.url
      if (address === undefined || address === current || tried === HISTORY_TRIES) {
        const url = address ?? current ?? this.#state.url
        return this.update({ url, back: currentIndex > 0, forward: currentIndex < entries.length - 1 })
      }
      await wait(tried * HISTORY_PAUSE_MS)
    }
  }
}
