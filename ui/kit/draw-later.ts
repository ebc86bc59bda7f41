import { draw } from './draw.ts'
import type { Html } from './html.ts'

/** What elements are still to show. */
const waiting = new Map<Element, () => Html>()

/** So many milliseconds are drawn at a time: a key press waits for no more. */
const PIECE = 8

let listening: AbortController | undefined

/**
 * Makes a view the content of an element soon after the next paint, and before it when the element is in sight by then.
 * The element has its height already. Whoever looks for something in it calls `drawNow` first.
 */
export function drawLater(el: Element, view: () => Html): void {
  waiting.set(el, view)
  if (listening) return
  listening = new AbortController()
  const { signal } = listening
  document.addEventListener('scroll', drawSeen, { signal, capture: true, passive: true })
  addEventListener('beforeprint', () => drawNow(document.body), { signal })
  document.addEventListener('copy', drawSelected, { signal, capture: true })
  drawOn()
}

/** Draws at once what is left of an element and of all that is in it. */
export function drawNow(within: Element): void {
  for (const el of waiting.keys()) if (within.contains(el)) finish(el)
}

/** What is in sight before the paint, and some of the rest after it, until nothing is left. */
function drawOn(): void {
  requestAnimationFrame(() => {
    drawSeen()
    setTimeout(drawSome)
  })
}

function drawSome(): void {
  const end = performance.now() + PIECE
  for (const el of waiting.keys()) {
    finish(el)
    if (performance.now() > end) break
  }
  if (waiting.size > 0) drawOn()
  else {
    listening?.abort()
    listening = undefined
  }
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
