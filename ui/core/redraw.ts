const views: (() => void)[] = []
let due = false

/** Adds what draws a part of the page from its state. */
export function onRedraw(run: () => void): void {
  views.push(run)
}

/** Has every view drawn with the next frame, once for all that changes until then. */
export function redraw(): void {
  if (due) return
  due = true
  requestAnimationFrame(() => {
    due = false
    for (const run of views) run()
  })
}
