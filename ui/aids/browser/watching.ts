import type { StreamPacket, TabState, ViewSize } from '../../../common/records/browser.ts'
import { send } from './control.ts'
import { showQuestion } from './question.ts'
import { browserDevices } from './stream/input.ts'
import { overlay } from './stream/overlay.ts'
import { samePage } from './stream/page-url.ts'
import { clearScreen, paintSoon, showFrame, showTrouble, stageEl } from './stream/screen.ts'
import { watchTab } from './stream/stream.ts'
import { browserShown, liveState, shownUrl } from './stream/tabs.ts'
import { drawBar } from './toolbar.ts'

const SIZE_MS = 150

let unwatch: (() => void) | undefined
let lastSize = ''
let sizing: ReturnType<typeof setTimeout> | undefined

/** Selects the tab to watch, or null for none. */
export function selectTab(id: string | null): void {
  if (id === liveState.activeTab && (unwatch || !id)) return
  stopWatching()
  overlay.leaveTab()
  Object.assign(liveState, { activeTab: id, page: undefined })
  clearScreen()
  showQuestion(undefined)
  // Wait for the layout, because the first request contains the size of the stage.
  if (id) setTimeout(watch)
}

/** Starts the stream of the selected tab if the live view is visible. */
export function watch(): void {
  const { activeTab: id } = liveState
  if (!id || unwatch || document.hidden || !browserShown()) return
  const size = () => {
    const now = viewSize() ?? { w: 1280, h: 800, dpr: ratio() }
    lastSize = sizeKey(now)
    return now
  }
  const lost = (isLost: boolean) => void stageEl().classList.toggle('lost', isLost)
  unwatch = watchTab(id, size, { lost, state: takeState, frame: takeFrame })
  overlay.load()
}

export function stopWatching(): void {
  unwatch?.()
  unwatch = undefined
}

function takeState(state: TabState): void {
  const before = shownUrl()
  liveState.page = state
  showTrouble(state.trouble)
  showQuestion(state.question)
  drawBar()
  if (!samePage(before, state.url)) overlay.navigated()
}

function takeFrame(frame: Extract<StreamPacket, { kind: 'frame' }>): void {
  showFrame(frame)
  overlay.locatePins()
}

/**
 * Reports the size of the stage once it hasn't changed for `delay` ms. The page itself is only resized for a device or
 * while the user has control, so that watching doesn't affect the agent.
 */
export function sendSize(delay = SIZE_MS): void {
  clearTimeout(sizing)
  paintSoon()
  sizing = setTimeout(() => {
    const size = viewSize()
    if (!size || !unwatch || sizeKey(size) === lastSize) return
    lastSize = sizeKey(size)
    send({ type: 'size', ...size })
  }, delay)
}

function viewSize(): ViewSize | undefined {
  const { device } = liveState
  if (device) {
    const { w, h, dpr } = browserDevices[device]
    return { w, h, dpr, device }
  }
  const { clientWidth: w, clientHeight: h } = stageEl()
  return w && h ? { w, h, dpr: ratio(), ...(liveState.inControl && { control: true }) } : undefined
}

const ratio = () => Math.min(2, devicePixelRatio || 1)

const sizeKey = ({ w, h, dpr, device, control }: ViewSize) => [`${w}x${h}@${dpr}`, device, control].join(':')
