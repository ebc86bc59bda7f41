interface Handler {
  match: string
  run: (el: HTMLElement, event: Event) => void | 'pass'
}

const handlers = new Map<string, Handler[]>()

/**
 * Additional event types for the pointer entering or leaving an element, with the DOM event behind them. Instead of
 * bubbling, they run the handlers of every matching element.
 */
const CROSSINGS: Record<string, string> = { enter: 'pointerover', leave: 'pointerout' }
const NOT_RISING = ['toggle', 'scroll', 'focus', 'blur', 'load', 'error']

/**
 * Handles an event of all elements that match a selector, including later ones. Call it once at startup, not when
 * drawing. The innermost match handles the event; if it returns "pass", the next one does.
 */
export function on(type: string, match: string, run: Handler['run']): void {
  const known = handlers.get(type)
  if (known) {
    known.push({ match, run })
    return
  }
  const first = [{ match, run }]
  handlers.set(type, first)
  const crossing = CROSSINGS[type]
  if (crossing) document.addEventListener(crossing, (event) => handleCrossing(first, event as PointerEvent))
  else document.addEventListener(type, (event) => handle(first, event), NOT_RISING.includes(type))
}

/**
 * Adds a handler for all key presses that runs before those of the focused element. Handlers run in the order in which
 * they were added.
 */
export function onKeys(run: (event: KeyboardEvent) => void): void {
  document.addEventListener('keydown', run, true)
}

function handle(candidates: Handler[], event: Event): void {
  for (let el = elementOf(event.target); el; el = el.parentElement) if (handleAt(el, candidates, event)) return
}

function handleCrossing(candidates: Handler[], event: PointerEvent): void {
  const other = elementOf(event.relatedTarget)
  for (let el = elementOf(event.target); el && !el.contains(other); el = el.parentElement) {
    handleAt(el, candidates, event)
  }
}

function handleAt(el: Element, candidates: Handler[], event: Event): boolean {
  return candidates.some(({ match, run }) => el.matches(match) && run(el as HTMLElement, event) !== 'pass')
}

function elementOf(target: EventTarget | null): Element | null {
  return target instanceof Element ? target : null
}
