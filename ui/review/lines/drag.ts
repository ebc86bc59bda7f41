import { on } from '../../kit/events.ts'
import { byId } from '../../kit/markup/elements.ts'
import { markSelected, setDiffCursor } from '../diff/cursor.ts'
import { currentDiff, scrolledArea } from '../model/scroll.ts'
import { rowLine, selectLines } from './selection.ts'

export function startDragging(): void {
  on('pointerdown', '#pane .no', (number, event) => {
    const { button, shiftKey, target } = event as PointerEvent
    const row = number.closest<HTMLElement>('.ln')
    const line = rowLine(row)
    if (line && button === 0 && !shiftKey && !(target as Element).closest('.np')) follow(row!.dataset.file!, line)
  })
}

/** Marks the lines between the first one and the pointer, and selects them when the pointer is released. */
function follow(file: string, start: number): void {
  let last = start
  let lastRow: HTMLElement | undefined
  const reach = (target: EventTarget | null) => {
    const row = target instanceof Element ? target.closest<HTMLElement>('.ln') : null
    const line = rowLine(row)
    if (!line || line === last || row!.dataset.file !== file) return
    last = line
    lastRow = row!
    markSelected(currentDiff()!, Math.min(start, line), Math.max(start, line))
  }
  const end = new AbortController()
  const { signal } = end
  const scrollAt = edgeScroller(reach, signal)
  const move = (event: PointerEvent) => {
    reach(event.target)
    // Don't scroll during a simple click near the edge.
    if (last !== start) scrollAt(event)
  }
  addEventListener('pointermove', move, { signal })
  addEventListener('pointercancel', () => end.abort(), { signal })
  addEventListener(
    'pointerup',
    () => {
      end.abort()
      // The click event that follows selects a single line.
      if (last === start) return
      swallowClick()
      // Move the cursor there, so that the keyboard can extend the selection.
      if (lastRow?.isConnected) setDiffCursor(lastRow, false)
      selectLines(file, start, last)
    },
    { signal },
  )
}

/** The distance from the pane's edge at which it scrolls, and the distance per frame, in pixels. */
const EDGE = 24
const STEP = 8

/**
 * Scrolls the pane while the pointer is near its edge, and calls `reach` with the element that comes under the pointer.
 */
function edgeScroller(reach: (el: Element | null) => void, signal: AbortSignal): (pointer: PointerEvent) => void {
  let pointer: PointerEvent | undefined
  const scroll = () => {
    const { x, y } = pointer!
    const { top, bottom } = scrolledArea()
    const by = y > bottom - EDGE ? STEP : y < top + EDGE ? -STEP : 0
    if (by === 0 || signal.aborted) {
      pointer = undefined
      return
    }
    byId('pane').scrollTop += by
    reach(document.elementFromPoint(x, Math.max(top + EDGE, Math.min(y, bottom - EDGE))))
    requestAnimationFrame(scroll)
  }
  return (at) => {
    const isScrolling = pointer !== undefined
    pointer = at
    if (!isScrolling) scroll()
  }
}

/** Ignores the click event after a drag. */
function swallowClick(): void {
  const end = new AbortController()
  const swallow = (event: MouseEvent) => {
    event.stopPropagation()
    event.preventDefault()
  }
  addEventListener('click', swallow, { capture: true, once: true, signal: end.signal })
  setTimeout(() => end.abort())
}
