import { draw } from './draw.ts'
import type { Html } from './html.ts'
import { oncePerFrame } from './once-per-frame.ts'

/** Views that aren't drawn yet, by element. */
const waiting = new Map<Element, () => Html>()

/** Milliseconds of drawing per task, so that key presses aren't delayed for longer. */
const PIECE = 8
/** Milliseconds to wait, so that other work after the same click comes first. */
const PAUSE = 100

let timer: ReturnType<typeof setTimeout> | undefined
let isListening = false

/**
 * Draws a view into an element soon after the next paint, or right before it if the element is near the visible area.
 * The element must already have its final height. Call `drawNow` before searching for something in it.
 */
export function drawLater(el: Element, view: () => Html): void {
  waiting.set(el, view)
  if (!isListening) listen()
  drawSoon()
}

const drawSoon = oncePerFrame(() => {
  drawSeen()
  clearTimeout(timer)
  timer = setTimeout(drawSome, PAUSE)
})

/** Draws immediately what the user scrolls to, copies or prints. */
function listen(): void {
  isListening = true
  document.addEventListener('scroll', drawSeen, { capture: true, passive: true })
  document.addEventListener('copy', drawSelected, true)
  addEventListener('beforeprint', () => drawNow(document.body))
}

/** Draws all pending views in an element immediately. */
export function drawNow(within: Element): void {
  for (const el of waiting.keys()) if (within.contains(el)) finish(el)
}

/** Draws for `PIECE` milliseconds and continues in another task. */
function drawSome(): void {
  if (drawPiece()) timer = setTimeout(drawSome)
}

/** Draws pending views, by default of the whole page, for `PIECE` milliseconds. Returns whether some are left. */
export function drawPiece(within?: Element): boolean {
  const end = performance.now() + PIECE
  for (const el of waiting.keys()) {
    if (within && !within.contains(el)) continue
    if (performance.now() > end) return true
    finish(el)
  }
  return false
}

/**
 * Draws the views near the visible area. Measures all elements before drawing any, so that the page is laid out only
 * once.
 */
function drawSeen(): void {
  const seen = [...waiting.keys()].filter((el) => {
    const { top, bottom } = el.getBoundingClientRect()
    return bottom > -innerHeight / 2 && top < innerHeight * 1.5
  })
  seen.forEach(finish)
}

function drawSelected(): void {
  const selection = getSelection()
  for (const el of waiting.keys()) if (selection?.containsNode(el, true)) finish(el)
}

function finish(el: Element): void {
  const view = waiting.get(el)
  waiting.delete(el)
  // The element may have been removed in the meantime.
  if (view && el.isConnected) draw(el, view())
}
