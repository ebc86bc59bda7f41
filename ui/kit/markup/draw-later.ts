import { draw } from './draw.ts'
import type { Html } from './html.ts'
import { oncePerFrame } from './once-per-frame.ts'

/** What elements are still to show. */
const waiting = new Map<Element, () => Html>()

/** So many milliseconds are drawn at a time: a key press waits for no more. */
const PIECE = 8
/** What else a click began goes first. */
const PAUSE = 100

let timer: ReturnType<typeof setTimeout> | undefined
let isListening = false

/**
 * Makes a view the content of an element soon after the next paint, and before it when the element is in sight by then.
 * The element has its height already. Whoever looks for something in it calls `drawNow` first.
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

/** For those who don't wait: they scroll, copy and print. */
function listen(): void {
  isListening = true
  document.addEventListener('scroll', drawSeen, { capture: true, passive: true })
  document.addEventListener('copy', drawSelected, true)
  addEventListener('beforeprint', () => drawNow(document.body))
}

/** Draws at once what is left of an element and of all that is in it. */
export function drawNow(within: Element): void {
  for (const el of waiting.keys()) if (within.contains(el)) finish(el)
}

/** Draws a piece of what is left, and the others in tasks of their own. */
function drawSome(): void {
  const end = performance.now() + PIECE
  for (const el of waiting.keys()) {
    finish(el)
    if (performance.now() > end) break
  }
  if (waiting.size > 0) timer = setTimeout(drawSome)
}

/** All is measured before anything is drawn: so it is laid out once. */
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
  // It may have left the page since.
  if (view && el.isConnected) draw(el, view())
}
