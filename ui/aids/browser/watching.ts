import type { StreamPacket, TabState, ViewSize } from '../../../common/records/browser.ts'
import { send } from './control.ts'
import { browserDevices } from './stream/input.ts'
import { overlay } from './stream/overlay.ts'
import { samePage } from './stream/page-url.ts'
import { clearScreen, hasPicture, paintSoon, showFrame, showTrouble, stageEl } from './stream/screen.ts'
import { watchTab } from './stream/stream.ts'
import { browserShown, liveState, OWN_ACTION_MS, shownUrl } from './stream/tabs.ts'
import { drawBar } from './toolbar.ts'

const SIZE_MS = 150
/** How the sharp picture begins of a page that stands still. */
const PNG = 0x89

let unwatch: (() => void) | undefined
/** The watched page loads because the reviewer wanted it to. */
let isOwnLoad = false
/** When the last picture came that shows another page than before. */
let movedAt = 0
let lastSize = ''
let sizing: ReturnType<typeof setTimeout> | undefined

/** Chooses the tab that is watched; null for none. */
export function selectTab(id: string | null): void {
  if (id === liveState.activeTab && (unwatch || !id)) return
  stopWatching()
  overlay.leaveTab()
  Object.assign(liveState, { activeTab: id, page: undefined, selfActionAt: Date.now() })
  clearScreen()
  // The stage is laid out by then, and the first request carries its size.
  if (id) setTimeout(watch)
}

/** Has the chosen tab's pictures sent, while anybody can see them. */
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
  const isOwn = Date.now() - liveState.selfActionAt < OWN_ACTION_MS
  isOwnLoad = state.loading && (isOwn || isOwnLoad)
  liveState.page = state
  showTrouble(state.trouble)
  drawBar()
  if (!samePage(before, state.url)) overlay.navigated()
}

function takeFrame(frame: Extract<StreamPacket, { kind: 'frame' }>): void {
  const now = Date.now()
  // The first picture comes because somebody looks, and others while a page loads that they went to.
  if (!hasPicture() || isOwnLoad) liveState.selfActionAt = now
  // A page that stands still is shown again, too: sharp, or lighter while the machine is busy.
  else if (frame.image[0] !== PNG) {
    const isMoving = now - movedAt < OWN_ACTION_MS && now - liveState.selfActionAt > OWN_ACTION_MS
    movedAt = now
    if (isMoving && !liveState.inControl) liveState.agentActiveAt = now
  }
  showFrame(frame)
  overlay.locatePins()
}

/**
 * Tells the engine how much room there is, once that stays the same for a moment. The page itself gets that size only while the
 * reviewer uses it: looking on changes nothing for the agent.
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
