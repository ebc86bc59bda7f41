import { on } from '../../kit/events.ts'
import { markSelected, setDiffCursor } from '../diff/cursor.ts'
import { currentDiff } from '../model/scroll.ts'
import { rowLine, selectLines } from './selection.ts'

/** Has people select lines by dragging over their numbers. */
export function startDragging(): void {
  on('pointerdown', '#pane .no', (number, event) => {
    const { button, shiftKey, target } = event as PointerEvent
    const row = number.closest<HTMLElement>('.ln')
    const line = rowLine(row)
    if (line && button === 0 && !shiftKey && !(target as Element).closest('.np')) follow(row!.dataset.file!, line)
  })
}

/** Marks the lines from the first one to the pointer, and selects them when it is let go. */
function follow(file: string, start: number): void {
  let last = start
  let lastRow: HTMLElement | undefined
  const move = ({ target }: PointerEvent) => {
    const row = target instanceof Element ? target.closest<HTMLElement>('.ln') : null
    const line = rowLine(row)
    if (!line || line === last || row!.dataset.file !== file) return
    last = line
    lastRow = row!
    markSelected(currentDiff()!, Math.min(start, line), Math.max(start, line))
  }
  const end = new AbortController()
  const { signal } = end
  addEventListener('pointermove', move, { signal })
  addEventListener('pointercancel', () => end.abort(), { signal })
  addEventListener(
    'pointerup',
    () => {
      end.abort()
      // The click that follows selects a single line.
      if (last === start) return
      swallowClick()
      // From there the keyboard selects more.
      if (lastRow?.isConnected) setDiffCursor(lastRow, false)
      selectLines(file, start, last)
    },
    { signal },
  )
}

/** The pointer was let go over some row, which was not meant. */
function swallowClick(): void {
  const end = new AbortController()
  const swallow = (event: MouseEvent) => {
    event.stopPropagation()
    event.preventDefault()
  }
  addEventListener('click', swallow, { capture: true, once: true, signal: end.signal })
  setTimeout(() => end.abort())
}
