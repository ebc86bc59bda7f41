interface Handler {
  match: string
  run: (el: HTMLElement, event: Event) => void | 'pass'
}

const handlers = new Map<string, Handler[]>()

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
  document.addEventListener(type, (event) => handle(first, event))
}

function handle(candidates: Handler[], event: Event): void {
  for (let el = event.target instanceof Element ? event.target : null; el; el = el.parentElement) {
    for (const { match, run } of candidates) {
      if (el.matches(match) && run(el as HTMLElement, event) !== 'pass') return
    }
  }
}
