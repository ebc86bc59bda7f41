const KEY_STEP = 24
const STEPS: Record<string, number> = {
  ArrowLeft: -KEY_STEP,
  ArrowUp: -KEY_STEP,
  ArrowRight: KEY_STEP,
  ArrowDown: KEY_STEP,
}

/** What a gutter does. Each of them draws what it changed. */
export interface GutterMoves {
  /** The pointer drags it. */
  move(event: PointerEvent): void
  /** It was double-clicked. */
  reset(): void
  /** A key moves it by so many pixels. */
  step(by: number): void
  /** The person let go of it: the result can be kept. */
  save(): void
}

/** Tells those who can't see a gutter where it is, as the share of the room that lies before it. */
export function sayPlace(gutter: HTMLElement, share: number): void {
  gutter.ariaValueNow = String(Math.round(100 * share))
}

/** Makes an element a line that can be dragged along an axis. */
export function wireGutter(gutter: HTMLElement, axis: 'x' | 'y', { move, reset, step, save }: GutterMoves): void {
  gutter.addEventListener('pointerdown', (event) => {
    event.preventDefault()
    gutter.setPointerCapture(event.pointerId)
    const marks = (on: boolean) => {
      gutter.classList.toggle('drag', on)
      for (const name of ['resizing', axis]) document.body.classList.toggle(name, on)
    }
    const drag = new AbortController()
    const { signal } = drag
    const stop = () => {
      drag.abort()
      marks(false)
      save()
    }
    marks(true)
    gutter.addEventListener('pointermove', move, { signal })
    gutter.addEventListener('pointerup', stop, { signal })
    gutter.addEventListener('pointercancel', stop, { signal })
  })
  gutter.addEventListener('dblclick', () => {
    reset()
    save()
  })
  gutter.addEventListener('keydown', (event) => {
    const by = STEPS[event.key]
    if (!by) return
    event.preventDefault()
    step(by)
    save()
  })
}
