const KEY_STEP = 24
const STEPS: Record<string, number> = {
  ArrowLeft: -KEY_STEP,
  ArrowUp: -KEY_STEP,
  ArrowRight: KEY_STEP,
  ArrowDown: KEY_STEP,
}

/** The actions of a gutter. Each of them redraws what it changes. */
export interface GutterMoves {
  move(event: PointerEvent): void
  /** Called on a double-click. */
  reset(): void
  /** Called when a key moves the gutter by this many pixels. */
  step(by: number): void
  /** Called at the end of each action, to store the result. */
  save(): void
}

/** Sets the gutter's position for screen readers, as a share from 0 to 1. */
export function sayPlace(gutter: HTMLElement, share: number): void {
  gutter.ariaValueNow = String(Math.round(100 * share))
}

/** Makes a gutter movable along an axis with the pointer and the keyboard. */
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
