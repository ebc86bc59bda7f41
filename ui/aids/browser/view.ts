import type { TabInput, ViewSize } from '../../../common/records/browser.ts'
import { aidsState } from '../../core/aids-state.ts'
import { browserState, fetchBrowserInfo } from '../../core/browser-info.ts'
import { changeOpen } from '../../core/changes.ts'
import { closeLayer, toggleLayer } from '../../core/layers.ts'
import { menuLayer } from '../../core/menu-layer.ts'
import { fill, offers, ports } from '../../core/ports.ts'
import { redraw, setView } from '../../core/redraw.ts'
import { postJson } from '../../core/requests.ts'
import { exportedPage, pageState } from '../../core/state.ts'
import { draw } from '../../kit/draw.ts'
import { on } from '../../kit/events.ts'
import { html } from '../../kit/html.ts'
import { isMac } from '../../kit/keys.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { addRequest, agentBox } from '../../review/talk/drafts.ts'
import { addressOf, browserDevices, createInputQueue, keyInput } from './input.ts'
import { overlay, type Point } from './overlay.ts'
import { samePage } from './page-url.ts'
import { createScreen } from './screen.ts'
import { browserUrl, watchTab } from './stream.ts'
import {
  activeTab,
  agentBrowserConnected,
  agentBrowsing,
  keepDevice,
  liveState,
  shownUrl,
  worktreeBrowserTabs,
} from './tabs.ts'
import { type BarLayers, barHtml, emptyHtml, tabsHtml } from './toolbar.ts'

const POLL_MS = 3000
const POINTER_MS = 16
const SIZE_MS = 150
const GIVE_BACK_MS = 2 * 60_000
/** A page that moves so long after the reviewer did something is moved by an agent. */
const OWN_ACTION_MS = 2000
/** How the sharp picture begins of a page that stands still. */
const PNG = 0x89
const BUTTONS = ['left', 'middle', 'right'] as const
const ASK_TO_TEST = 'Test this change in the quillmap-browser and show me screenshots of what you check. '

/** Puts the live view of the agents' browser in the map's place, when it is asked for. */
export function startBrowserView(): void {
  if (exportedPage) return
  const view = document.createElement('section')
  Object.assign(view, { id: 'browserView', hidden: true, ariaLabel: 'Browser' })
  draw(
    view,
    html`<div id="bvEmpty" class="empty" hidden></div><div id="bvTabs" role="tablist"></div><div id="bvBar" role="toolbar" aria-label="Browser"></div><div id="bvStage"><canvas tabindex="0"></canvas><p>Connecting…</p></div>`,
  )
  document.querySelector('.mapwrap')!.append(view)
  const part = (id: string) => view.querySelector<HTMLElement>(`#${id}`)!
  const [empty, tabs, bar, stage] = ['bvEmpty', 'bvTabs', 'bvBar', 'bvStage'].map(part) as [
    HTMLElement,
    HTMLElement,
    HTMLElement,
    HTMLElement,
  ]
  const canvas = stage.querySelector('canvas')!
  const screen = createScreen(canvas, stage, () => overlay.draw())
  liveState.scale = screen.scale
  const queue = createInputQueue((message) => postJson(browserUrl('/input'), message))

  const layers: BarLayers = {
    devices: menuLayer('bvDevices', 'bvDeviceBtn', drawBar),
    more: menuLayer('bvMore', 'bvMoreBtn', drawBar),
  }
  let unwatch: (() => void) | undefined
  let browserForChange: string | null = null
  let signature = ''
  let lastSize = ''
  let isEditing = false
  /** The watched page loads because the reviewer wanted it to. */
  let isOwnLoad = false
  /** When the last picture came that shows another page than before. */
  let movedAt = 0
  let giveBack: ReturnType<typeof setTimeout> | undefined
  let sizing: ReturnType<typeof setTimeout> | undefined

  const isShown = () => aidsState.mainView === 'browser'

  // What is shown

  function render(): void {
    view.hidden = !isShown()
    if (!isShown()) return
    const missing = emptyHtml(changeOpen() && offers('review', 'openAgentTab'))
    for (const el of [tabs, bar, stage]) el.hidden = missing !== undefined
    empty.hidden = missing === undefined
    if (missing) {
      selectTab(null)
      draw(empty, missing)
      return
    }
    stage.classList.toggle('control', liveState.inControl)
    stage.classList.toggle('device', liveState.device !== '')
    const { title = '' } = activeTab() ?? {}
    canvas.ariaLabel = `Live view of ${title || 'the page'}`
    draw(tabs, tabsHtml())
    drawBar()
    overlay.draw()
  }

  function drawBar(): void {
    if (!isEditing && activeTab()) draw(bar, barHtml(layers))
  }

  function switchMainView(to: 'map' | 'browser'): void {
    aidsState.mainView = to
    view.parentElement!.classList.toggle('browsing', to === 'browser')
    if (to === 'browser') void refresh()
    else {
      selectTab(null)
      setControl(false)
      overlay.setOn(false)
      // The map has its room back only then.
      requestAnimationFrame(() => requestAnimationFrame(() => isShown() || redraw('map')))
    }
    redraw('toolbar')
    render()
  }

  /** Asks anew how the browser stands. `show` is a tab that opened just now. */
  async function refresh(show?: string): Promise<void> {
    const wasBrowsing = agentBrowsing()
    const change = pageState.cur
    if (browserForChange !== change) {
      browserForChange = change
      browserState.info = undefined
      signature = ''
      selectTab(null)
      overlay.reset()
    }
    await fetchBrowserInfo()
    if (pageState.cur !== change) return
    // Not before: whoever draws the view while the tab isn't listed yet would let go of it.
    if (show) selectTab(show)
    const now = worktreeBrowserTabs()
      .map(({ url, title }) => `${url} ${title}`)
      .join('\n')
    const isOwn = Date.now() - liveState.selfActionAt < POLL_MS + OWN_ACTION_MS
    if (signature && now !== signature && !isOwn) liveState.agentActiveAt = Date.now()
    signature = now
    if (isShown()) {
      if (!activeTab()) selectTab(worktreeBrowserTabs()[0]?.id ?? null)
      redraw('toolbar')
      render()
    } else if (wasBrowsing !== agentBrowsing()) redraw('toolbar')
  }

  // The watched tab

  function selectTab(id: string | null): void {
    if (id === liveState.activeTab && (unwatch || !id)) return
    stopWatching()
    Object.assign(liveState, { activeTab: id, page: undefined, selfActionAt: Date.now() })
    screen.clear()
    // The stage is laid out by then, and the first request carries its size.
    if (id) setTimeout(watch)
  }

  function watch(): void {
    const { activeTab: id } = liveState
    if (!id || unwatch || document.hidden || !isShown()) return
    const size = () => {
      const now = viewSize() ?? { w: 1280, h: 800, dpr: ratio() }
      lastSize = sizeKey(now)
      return now
    }
    unwatch = watchTab(id, size, {
      lost: (isLost) => stage.classList.toggle('lost', isLost),
      state(state) {
        const before = shownUrl()
        const isOwn = Date.now() - liveState.selfActionAt < OWN_ACTION_MS
        isOwnLoad = state.loading && (isOwn || isOwnLoad)
        liveState.page = state
        drawBar()
        if (!samePage(before, state.url)) overlay.navigated()
      },
      frame(frame) {
        const now = Date.now()
        // The first picture comes because somebody looks, and others while a page loads that they went to.
        if (!screen.hasPicture() || isOwnLoad) liveState.selfActionAt = now
        // A page that stands still is shown again, too: sharp, or lighter while the machine is busy.
        else if (frame.image[0] !== PNG) {
          const isMoving = now - movedAt < OWN_ACTION_MS && now - liveState.selfActionAt > OWN_ACTION_MS
          movedAt = now
          if (isMoving && !liveState.inControl) liveState.agentActiveAt = now
        }
        screen.show(frame)
        overlay.locatePins()
      },
    })
    overlay.load()
  }

  function stopWatching(): void {
    unwatch?.()
    unwatch = undefined
  }

  const ratio = () => Math.min(2, devicePixelRatio || 1)

  function viewSize(): ViewSize | undefined {
    const { device } = liveState
    if (device) {
      const { w, h, dpr } = browserDevices[device]
      return { w, h, dpr, device }
    }
    const { clientWidth: w, clientHeight: h } = stage
    return w && h ? { w, h, dpr: ratio() } : undefined
  }

  const sizeKey = ({ w, h, dpr, device }: ViewSize) => `${w}x${h}@${dpr}${device ? `:${device}` : ''}`

  function sendSize(delay = SIZE_MS): void {
    clearTimeout(sizing)
    if (liveState.device) screen.paintSoon()
    sizing = setTimeout(() => {
      const size = viewSize()
      if (!size || !unwatch || sizeKey(size) === lastSize) return
      lastSize = sizeKey(size)
      send({ type: 'size', ...size })
    }, delay)
  }
  new ResizeObserver(() => sendSize()).observe(stage)

  // The reviewer's hands

  function send(input: TabInput): Promise<unknown> {
    liveState.selfActionAt = Date.now()
    if (liveState.inControl && input.type !== 'size') giveBackLater()
    return liveState.activeTab ? queue(liveState.activeTab, input) : Promise.resolve()
  }

  function setControl(isOn: boolean): void {
    liveState.inControl = isOn
    clearTimeout(giveBack)
    if (isOn) {
      overlay.setOn(false)
      giveBackLater()
      canvas.focus({ preventScroll: true })
    }
    if (isShown()) render()
  }

  function giveBackLater(): void {
    clearTimeout(giveBack)
    giveBack = setTimeout(() => {
      setControl(false)
      toast('Gave the browser back after 2 idle minutes')
    }, GIVE_BACK_MS)
  }

  const pointOf = ({ clientX, clientY }: MouseEvent): Point => {
    const { left, top } = canvas.getBoundingClientRect()
    const scale = screen.scale()
    return { x: Math.round((clientX - left) / scale), y: Math.round((clientY - top) / scale) }
  }

  let move: (Point & { buttons: number }) | undefined
  let wheel: (Point & { dx: number; dy: number }) | undefined
  let pointing: ReturnType<typeof setTimeout> | undefined

  function flush(): void {
    clearTimeout(pointing)
    pointing = undefined
    if (wheel) void send({ type: 'wheel', ...wheel })
    if (move) void send({ type: 'mouse', ev: 'move', ...move })
    wheel = undefined
    move = undefined
  }
  const flushSoon = () => {
    pointing ??= setTimeout(flush, POINTER_MS)
  }

  // A drag that ends beside the canvas would never end for the page.
  canvas.addEventListener('pointerdown', ({ pointerId }) => canvas.setPointerCapture(pointerId))
  canvas.addEventListener('mousedown', (event) => {
    event.preventDefault()
    canvas.focus({ preventScroll: true })
    if (overlay.dismiss()) return
    if (overlay.on()) overlay.down(pointOf(event))
    else if (liveState.inControl) sendButton('down', event)
    else toast('Take control to click or annotate · t · a')
  })
  canvas.addEventListener('mouseup', (event) => {
    if (overlay.on()) overlay.up(pointOf(event))
    else if (liveState.inControl) sendButton('up', event)
  })
  canvas.addEventListener('mousemove', (event) => {
    if (overlay.on()) overlay.move(pointOf(event))
    else if (liveState.inControl) {
      move = { ...pointOf(event), buttons: event.buttons }
      flushSoon()
    }
  })
  canvas.addEventListener('mouseleave', () => overlay.on() && overlay.leave())
  canvas.addEventListener('contextmenu', (event) => liveState.inControl && event.preventDefault())
  stage.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault()
      const unit = [1, 16, stage.clientHeight][event.deltaMode] ?? 1
      const { dx = 0, dy = 0 } = wheel ?? {}
      wheel = { ...pointOf(event), dx: dx + event.deltaX * unit, dy: dy + event.deltaY * unit }
      flushSoon()
    },
    { passive: false },
  )

  function sendButton(ev: 'down' | 'up', event: MouseEvent): void {
    flush()
    const { button, buttons, detail } = event
    void send({ type: 'mouse', ev, ...pointOf(event), button: BUTTONS[button] ?? 'left', buttons, count: detail })
  }

  const goTo = (to: string) => void send({ type: 'nav', to })

  async function copyFrom(cut: boolean): Promise<void> {
    const { activeTab: tab } = liveState
    // Not the reviewer's doing in the page: it changes nothing there.
    const { text = '' } = ((tab && (await queue(tab, { type: 'copy' }))) || {}) as { text?: string }
    if (!text || !(await copyText(text, '', 'Couldn’t copy to the clipboard')) || !cut) return
    const key = { key: 'Backspace', code: 'Backspace', keyCode: 8, mods: 0, location: 0, repeat: false }
    for (const ev of ['down', 'up'] as const) void send({ type: 'key', ev, ...key })
  }

  async function paste(): Promise<void> {
    try {
      const text = await navigator.clipboard.readText()
      if (text) void send({ type: 'text', text })
    } catch {
      toast('Couldn’t read the clipboard')
    }
  }

  const KEYS: Record<string, () => void> = {
    l: editAddress,
    r: () => goTo('reload'),
    '[': () => goTo('back'),
    ']': () => goTo('forward'),
    c: () => void copyFrom(false),
    x: () => void copyFrom(true),
    v: () => void paste(),
  }

  /** Keys belong to the page while the reviewer has control of it; our own fields and open sheets keep theirs. */
  const isOurs = ({ target }: KeyboardEvent) =>
    isShown() &&
    !(target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, select'))) &&
    !document.querySelector('.sheet:not([hidden])') &&
    !pageState.feedback?.isOpen()

  function takeKey(event: KeyboardEvent): boolean {
    const { key, metaKey, ctrlKey, altKey, shiftKey } = event
    const isPlain = !metaKey && !ctrlKey && !altKey
    if (!liveState.inControl) {
      if (isPlain && activeTab() && key === 't') setControl(true)
      else if (isPlain && activeTab() && key === 'a') toggleAnnotating()
      else if (overlay.on() && key === 'Escape') overlay.setOn(false)
      else if (overlay.on() && key === 'Enter' && (metaKey || ctrlKey)) overlay.send()
      else return false
      return true
    }
    // A Mac's Ctrl belongs to the page, which may be a terminal.
    const isCommand = !altKey && (isMac() ? metaKey && !ctrlKey : metaKey !== ctrlKey)
    const command = isCommand ? KEYS[key] : undefined
    if ((metaKey || ctrlKey) && key === 'Escape') setControl(false)
    else if (command && !(shiftKey && 'cxv'.includes(key))) command()
    else void send(keyInput(event, 'down'))
    return true
  }

  keysBefore = (event) => {
    if (!isOurs(event) || !takeKey(event)) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  document.addEventListener(
    'keyup',
    (event) => {
      if (!liveState.inControl || !isOurs(event)) return
      event.preventDefault()
      event.stopImmediatePropagation()
      void send(keyInput(event, 'up'))
    },
    true,
  )

  function toggleAnnotating(): void {
    if (!overlay.on()) setControl(false)
    overlay.setOn(!overlay.on())
  }

  // Address and tabs

  function editAddress(): void {
    isEditing = true
    draw(bar, barHtml(layers, true))
    const input = part('bvInput') as HTMLInputElement
    input.focus()
    input.select()
  }

  function stopEditing(): void {
    isEditing = false
    drawBar()
  }

  async function openTab(): Promise<void> {
    const { id, error } = await postJson<{ id: string }>(browserUrl('/new'), {}, 'Couldn’t reach Quillo.')
    if (!id) {
      toast(error ?? 'Couldn’t open a tab')
      return
    }
    await refresh(id)
    editAddress()
  }

  async function closeTab(tab: string): Promise<void> {
    await postJson(browserUrl('/close'), { tab })
    if (tab === liveState.activeTab) selectTab(null)
    await refresh()
  }

  async function moveTab(tab: string): Promise<void> {
    closeLayer(layers.more)
    const { ok } = await postJson(browserUrl('/move'), { tab })
    if (!ok) {
      toast('Couldn’t move that tab')
      return
    }
    await refresh(tab)
  }

  async function copyShot(): Promise<void> {
    if (!screen.hasPicture()) {
      toast('Nothing to copy yet')
      return
    }
    try {
      const picture = new Promise<Blob>((resolve, reject) =>
        canvas.toBlob((blob) => (blob ? resolve(blob) : reject(new Error('No picture')))),
      )
      await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture })])
      toast('Copied a screenshot')
    } catch {
      toast('Couldn’t copy')
    }
  }

  const takingControl = (to: string) => () => {
    if (!liveState.inControl) setControl(true)
    goTo(to)
  }
  const asking = (path: string) => async () => {
    await postJson(`/api/browser/${path}`)
    await refresh()
  }
  const ACTIONS: Record<string, () => unknown> = {
    back: takingControl('back'),
    forward: takingControl('forward'),
    reload: () => goTo('reload'),
    stop: () => goTo('stop'),
    install: asking('install'),
    start() {
      browserState.info = undefined
      render()
      void asking('start')()
    },
    connect: () => ports.aids.openSettings('agents'),
    ask() {
      addRequest(agentBox(), ASK_TO_TEST)
      ports.review.openAgentTab()
    },
    open: () => window.open(shownUrl(), '_blank', 'noopener'),
    copyUrl: () => copyText(shownUrl(), 'Copied the URL', 'Couldn’t copy'),
    copyShot,
    close: () => liveState.activeTab && closeTab(liveState.activeTab),
  }

  on('click', '#browserView [data-bv]', ({ dataset }) => {
    closeLayer(layers.more)
    void ACTIONS[dataset.bv!]!()
  })
  on('click', '[data-bv-close]', ({ dataset }) => void closeTab(dataset.bvClose!))
  on('click', '[data-bv-move]', ({ dataset }) => void moveTab(dataset.bvMove!))
  on('click', '[data-bv-device]', ({ dataset }) => {
    keepDevice(dataset.bvDevice as ViewSize['device'] | '' as '')
    closeLayer(layers.devices)
    render()
    sendSize(0)
  })
  const pick = ({ dataset }: HTMLElement) => {
    selectTab(dataset.bvTab!)
    redraw('toolbar')
    render()
  }
  on('click', '[data-bv-tab]', pick)
  on('keydown', '[data-bv-tab]', (tab, event) => {
    const { key, target } = event as KeyboardEvent
    if (target === tab && (key === 'Enter' || key === ' ')) pick(tab)
  })
  on('error', '#bvTabs img', (image) => image.remove())
  on('click', '#bvNew', () => void openTab())
  on('click', '#bvAddress', editAddress)
  on('click', '#bvControl', () => setControl(!liveState.inControl))
  on('click', '#bvAnnotate', toggleAnnotating)
  on('click', '#bvDeviceBtn', () => toggleLayer(layers.devices))
  on('click', '#bvMoreBtn', () => toggleLayer(layers.more))
  on('blur', '#bvInput', stopEditing)
  on('keydown', '#bvInput', (input, event) => {
    const { key } = event as KeyboardEvent
    if (key !== 'Enter' && key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    const address = key === 'Enter' ? addressOf((input as HTMLInputElement).value) : undefined
    input.blur()
    if (address) takingControl(address)()
  })

  // A browser allows six connections to an address: a hidden page must not hold one.
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) stopWatching()
    else if (isShown()) {
      watch()
      void refresh()
    }
  })
  setInterval(() => {
    if (!document.hidden && pageState.cur && (isShown() || agentBrowserConnected())) void refresh()
  }, POLL_MS)

  setView('browser', render)
  fill('aids', {
    switchMainView,
    agentBrowsing,
    refreshBrowser: () => void refresh(),
    annotator: {
      on: () => overlay.on(),
      trayTitle: () => overlay.trayTitle(),
      count: () => overlay.count(),
      trayHtml: () => overlay.trayHtml(),
    },
  })
}

let keysBefore: (event: KeyboardEvent) => void = () => {}

/** Takes the keys that belong to the watched page, before any shortcut does. */
export const browserKeys = (event: KeyboardEvent): void => keysBefore(event)
