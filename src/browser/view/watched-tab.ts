import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Protocol } from 'devtools-protocol/types/protocol.d.ts'
import { asObject, asText } from '../../../common/json-values.ts'
import type { TabState, ViewSize } from '../../../common/records/browser.ts'
import { type Command, Connection, type Parameters, type Result, type TabEvent } from './connection.ts'
import { evaluate } from './evaluate.ts'
import { Frames } from './frames.ts'
import { openList } from './open-list.ts'
import { selectedText } from './selected-text.ts'
import { DEVICE_UA, viewSize } from './view-size.ts'

export interface WatchedTabOptions {
  /** Called with each picture of the visible page, a JPEG or PNG of `w` by `h` CSS pixels. */
  onFrame(image: Uint8Array, w: number, h: number): void
  /** Called with the whole state whenever a part of it changes. */
  onState(state: TabState): void
  /** Called when the tab or the browser is gone, or after `close`. */
  onClosed(): void
  /** Called after the page's size was reset. It may have had another one from an agent. */
  onSizeLeft(): void
}

/** JPEG quality by load level. */
const QUALITY = [85, 75, 60]
/** Maximum ratio of picture pixels to CSS pixels. */
const MOST_SCALE = 2
const TURN_MS = 2000
const DIALOG_TRIES = 5
const LIST_PAUSES_MS = [0, 100, 400]
const HISTORY_TRIES = 6
const HISTORY_PAUSE_MS = 50

/** The engine's debugging connection to a tab, shared by all viewers. */
export class WatchedTab {
  readonly #options: WatchedTabOptions
  readonly #connection: Connection
  readonly #frames: Frames
  #isStarted = false
  #mainFrame = ''
  #world: Promise<number> | undefined
  #document = {}
  /**
   * Whether another page is about to replace this one. If this one opened a dialog now, the browser would crash or never
   * load the other page.
   */
  #isLeaving = false
  /** A new object for each search for an open list, which ends earlier ones. */
  #looking = {}
  #state: TabState = { url: '', loading: false, back: false, forward: false }
  /** A new object for each request of the history. Answers to earlier requests are ignored. */
  #reading = {}
  #size = viewSize({})
  #device: ViewSize['device']
  /** Whether the page has the size that the user wants. */
  #hasSize = false
  /** Pictures and changes of size wait for each other. */
  #turn: Promise<unknown> = Promise.resolve()
  #desktopUa = ''
  #level = 0
  /** Time of the last user input, in milliseconds. */
  #inputAt = 0
  /** Settles when the page has handled the latest user input. */
  #handled: Promise<unknown> = Promise.resolve()

  /** Connects to a tab's debugging address immediately. */
  constructor(url: string, options: WatchedTabOptions) {
    this.#options = options
    this.#frames = new Frames({
      onFrame: options.onFrame,
      capture: () => this.picture(),
    })
    this.#connection = new Connection(url, {
      onEvent: (event) => this.#handle(event),
      onClosed: () => {
        this.#frames.stop()
        options.onClosed()
      },
    })
  }

  get state(): Readonly<TabState> {
    return this.#state
  }

  /** Another object after each navigation. Use it as the key of a `WeakMap` for what belongs to a document. */
  get document(): object {
    return this.#document
  }

  /** Waits for the connection, and starts sending pictures of this size. Rejects if the tab can't be reached. */
  async start(size: ViewSize): Promise<void> {
    this.#size = size
    await this.#connection.opened()
    void this.call('Inspector.enable')
    // This doesn't return while the page has an open dialog.
    await this.call('Page.enable')
    const [tree, browser] = await Promise.all([this.call('Page.getFrameTree'), this.call('Browser.getVersion')])
    this.#mainFrame = tree?.frameTree.frame.id ?? ''
    this.#desktopUa = browser?.userAgent.replace('HeadlessChrome', 'Chrome') ?? ''
    // After a navigation in the meantime, the browser's history may still have the previous page.
    if (!this.#state.url) await this.#readHistory()
    this.#isStarted = true
    await this.#fit()
  }

  /** Shows the page in another size, or on another device. A new device reloads the page. */
  async resize(size: ViewSize): Promise<void> {
    this.#size = size
    if (this.#isStarted) await this.#fit()
  }

  /** Reduces the quality of the pictures while the machine is busy, from 0 (full quality) to 2. */
  async lighten(level: number): Promise<void> {
    if (level === this.#level) return
    this.#level = level
    this.#frames.isSharp = level < 2
    await this.resize(this.#size)
  }

  call<M extends Command>(method: M, params?: Parameters<M>): Promise<Result<M> | undefined> {
    return this.#connection.call(method, params)
  }

  /**
   * Runs a command for the user. A page with an open dialog ignores clicks and keys, and a navigation closes the dialog.
   * Until the page has answered for the first time, this does nothing: the page may have a dialog for an agent, and
   * navigating then would end the whole browser.
   */
  async fire<M extends Command>(method: M, params?: Parameters<M>): Promise<Result<M> | undefined> {
    if (!this.#isStarted) return undefined
    this.#inputAt = Date.now()
    if (method.startsWith('Input.')) {
      if ((this.#dialog() || this.#isLeaving) && isPress(params)) return undefined
      const answer = this.call(method, params)
      this.#handled = answer
      return answer
    }
    await this.#closeDialogs()
    if (method === 'Page.reload') this.#isLeaving = true
    return this.call(method, params)
  }

  /** Must be called before a navigation; see `#isLeaving`. Earlier clicks that the page hasn't handled may open more. */
  async #closeDialogs(): Promise<void> {
    for (let tried = 0, dialog = this.#dialog(); dialog && tried < DIALOG_TRIES; tried++, dialog = this.#dialog()) {
      await this.answer(dialog === 'beforeunload')
      await Promise.race([this.call('Runtime.evaluate', { expression: '0' }), wait(TURN_MS, undefined, { ref: false })])
    }
  }

  /** Answers the page's dialog. */
  async answer(accept: boolean, promptText?: string): Promise<void> {
    if (!this.#dialog()) return
    this.update({ question: undefined })
    await this.call('Page.handleJavaScriptDialog', { accept, promptText })
  }

  /** Updates the state with the open list of the page, if there is one. The page may take a moment to open or close it. */
  async findList(): Promise<void> {
    const looking = {}
    this.#looking = looking
    for (const pause of LIST_PAUSES_MS) {
      await wait(pause, undefined, { ref: false })
      if (looking !== this.#looking || this.#dialog()) return
      const list = (await evaluate(this, openList, -1)) ?? undefined
      if (this.#dialog()) return
      if (!isDeepStrictEqual(list, this.#state.question)) this.update({ question: list })
    }
  }

  /** Closes the page's open list, and selects the option at this index unless it is -1. */
  async pick(at: number): Promise<void> {
    this.#looking = {}
    if (await evaluate(this, openList, at)) {
      // The list gets the key instead of the page.
      void this.call('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Escape', windowsVirtualKeyCode: 27 })
    }
    if (!this.#dialog()) this.update({ question: undefined })
  }

  /**
   * Returns the id of an execution context that can read the page's document, but isn't accessible to its scripts.
   * Returns 0 if that fails. Each document has its own, so call this before every use.
   */
  isolated(): Promise<number> {
    if (this.#world) return this.#world
    const world = { frameId: this.#mainFrame, worldName: 'Quillo', grantUniveralAccess: false }
    const making = this.call('Page.createIsolatedWorld', world).then((made) => {
      // Let the next call try again.
      if (!made && this.#world === making) this.#world = undefined
      return made?.executionContextId ?? 0
    })
    this.#world = making
    return making
  }

  /** Returns the selected text of the page, or of its focused field, after the user's earlier input has changed it. */
  async selection(): Promise<string> {
    if (!this.#dialog()) await Promise.race([this.#handled, wait(TURN_MS, undefined, { ref: false })])
    return this.#dialog() ? '' : ((await evaluate(this, selectedText)) ?? '')
  }

  /** Returns a picture of the visible page, or of a part of the page, as a PNG in Base64. */
  async picture(clip?: Protocol.Page.Viewport): Promise<string | undefined> {
    const wanted = { format: 'png', captureBeyondViewport: false, ...(clip && { clip }) } as const
    return (await this.#inTurn(() => this.call('Page.captureScreenshot', wanted)))?.data
  }

  update(part: Partial<TabState>): void {
    this.#state = { ...this.#state, ...part }
    this.#options.onState(this.#state)
  }

  /** Closes the connection. The tab stays open, in its previous size. */
  close(): void {
    // A page with an open dialog doesn't answer. The browser closes the dialog with the connection.
    void Promise.race([this.#leaveSize(), wait(TURN_MS)]).finally(() => this.#connection.close())
  }

  /**
   * Pictures and changes of size both change the layout for a moment. In parallel, the page would stay distorted. A
   * page with an open dialog doesn't answer, so the next task only waits for a limited time.
   */
  #inTurn<T>(task: () => Promise<T>): Promise<T> {
    const done = this.#turn.then(task)
    this.#turn = Promise.race([done, this.#turn.then(() => wait(TURN_MS, undefined, { ref: false }))])
    return done
  }

  #handle({ method, params }: TabEvent): void {
    switch (method) {
      case 'Page.screencastFrame':
        // Acknowledge the frame in any case, since the browser waits for that.
        void this.call('Page.screencastFrameAck', { sessionId: params.sessionId })
        this.#frames.take(params, this.#inputAt)
        return
      case 'Page.frameStartedLoading':
      case 'Page.frameStoppedLoading':
        if (params.frameId !== this.#mainFrame) return
        this.#isLeaving = method === 'Page.frameStartedLoading'
        this.#closeOnLeaving()
        this.update({ loading: this.#isLeaving })
        return
      case 'Page.frameNavigated': {
        const { id, parentId, url, urlFragment = '', unreachableUrl } = params.frame
        if (parentId !== undefined) return
        this.#mainFrame = id
        this.#isLeaving = false
        this.#world = undefined
        this.#document = {}
        this.#frames.forgetBlinking()
        this.#state = {
          ...this.#state,
          trouble: unreachableUrl === undefined ? undefined : 'unreachable',
          question: undefined,
        }
        return void this.#readHistory(unreachableUrl ?? url + urlFragment)
      }
      case 'Inspector.targetCrashed':
        this.update({ trouble: 'crashed', loading: false })
        return
      case 'Page.navigatedWithinDocument':
        if (params.frameId === this.#mainFrame) void this.#readHistory(params.url)
        return
      case 'Page.javascriptDialogOpening': {
        const { type: kind, message: text, defaultPrompt: typed } = params
        this.update({ question: { kind, text, ...(typed && { typed }) } })
        this.#closeOnLeaving()
        return
      }
      case 'Page.javascriptDialogClosed':
        this.update({ question: undefined })
    }
  }

  #closeOnLeaving(): void {
    if (this.#isLeaving && this.#dialog() !== 'beforeunload') void this.answer(false)
  }

  /** Returns the type of the page's open dialog. */
  #dialog(): Protocol.Page.DialogType | undefined {
    const kind = this.#state.question?.kind
    return kind === 'list' ? undefined : kind
  }

  /** Applies the latest size and device. */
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
      // Servers send other pages to phones. Reload only now: if a page loads while the stream starts, it sometimes
      // sends no picture.
      if (isOther && /^https?:/.test(this.#state.url)) void this.fire('Page.reload')
    })
  }

  /** Restores the size that the page had before the user controlled it. */
  async #leaveSize(): Promise<void> {
    if (!this.#hasSize) return
    this.#hasSize = false
    await this.call('Emulation.clearDeviceMetricsOverride')
    this.#options.onSizeLeft()
  }

  /** `address` is that of a navigation, which the browser's history may not contain yet. */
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

/** Whether input could make the page open a dialog. */
const isPress = (input: unknown): boolean => !/^mouse(?:Wheel|Moved)$/.test(asText(asObject(input).type))
