interface Handler {
  match: string
  run: (el: HTMLElement, event: Event) => void | 'pass'
}

const handlers = new Map<string, Handler[]>()

/** The pointer came to an element, or left it: told to each element by itself, unlike events that rise. */
const CROSSINGS: Record<string, string> = { enter: 'pointerover', leave: 'pointerout' }
const NOT_RISING = ['toggle', 'scroll', 'focus', 'blur', 'load', 'error']

/**
 * Handles an event of every element that matches the selector, now or later: call it once at start, never per draw.
 * The innermost match wins; one that gives back "pass" leaves the event to the next.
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

/** Takes every key press before the element that has the focus does, in the order of registration. */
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
