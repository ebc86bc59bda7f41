import { toast } from '../../kit/toast.ts'
import { send } from './control.ts'
import { overlay, type Point } from './stream/overlay.ts'
import { screenEl, screenScale, stageEl } from './stream/screen.ts'
import { liveState } from './stream/tabs.ts'

const POINTER_MS = 16
const BUTTONS = ['left', 'middle', 'right'] as const

let move: (Point & { buttons: number }) | undefined
let wheel: (Point & { dx: number; dy: number }) | undefined
let flushing: ReturnType<typeof setTimeout> | undefined

/** Sends pointer events to the annotations, or to the page while the user has control. */
export function startPointer(): void {
  const screen = screenEl()
  // Without capture, the page would miss the end of a drag outside of the canvas.
  screen.addEventListener('pointerdown', ({ pointerId }) => screen.setPointerCapture(pointerId))
  screen.addEventListener('mousedown', (event) => {
    event.preventDefault()
    screen.focus({ preventScroll: true })
    if (overlay.dismiss()) return
    if (overlay.on()) overlay.down(pointOf(event))
    else if (liveState.inControl) sendButton('down', event)
    else toast('Take control to click or annotate · t · a')
  })
  screen.addEventListener('mouseup', (event) => {
    if (overlay.on()) overlay.up(pointOf(event))
    else if (liveState.inControl) sendButton('up', event)
  })
  screen.addEventListener('mousemove', (event) => {
    if (overlay.on()) overlay.move(pointOf(event))
    else if (liveState.inControl) {
      move = { ...pointOf(event), buttons: event.buttons }
      flushSoon()
    }
  })
  screen.addEventListener('mouseleave', () => overlay.on() && overlay.leave())
  screen.addEventListener('contextmenu', (event) => liveState.inControl && event.preventDefault())
  stageEl().addEventListener('wheel', turnWheel, { passive: false })
}

/** Converts to coordinates of the watched page. */
function pointOf({ clientX, clientY }: MouseEvent): Point {
  const { left, top } = screenEl().getBoundingClientRect()
  const scale = screenScale()
  return { x: Math.round((clientX - left) / scale), y: Math.round((clientY - top) / scale) }
}

function turnWheel(event: WheelEvent): void {
  event.preventDefault()
  const unit = [1, 16, stageEl().clientHeight][event.deltaMode] ?? 1
  const { dx = 0, dy = 0 } = wheel ?? {}
  wheel = { ...pointOf(event), dx: dx + event.deltaX * unit, dy: dy + event.deltaY * unit }
  flushSoon()
}

function sendButton(ev: 'down' | 'up', event: MouseEvent): void {
  flush()
  const { button, buttons, detail } = event
  send({ type: 'mouse', ev, ...pointOf(event), button: BUTTONS[button] ?? 'left', buttons, count: detail })
}

function flushSoon(): void {
  flushing ??= setTimeout(flush, POINTER_MS)
}

function flush(): void {
  clearTimeout(flushing)
  flushing = undefined
  if (wheel) send({ type: 'wheel', ...wheel })
  if (move) send({ type: 'mouse', ev: 'move', ...move })
  wheel = undefined
  move = undefined
}
