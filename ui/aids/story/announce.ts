import { openStory } from '../../core/change/open-story.ts'
import { redraw } from '../../core/state/redraw.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byIdOrNew } from '../../kit/markup/elements.ts'
import { html } from '../../kit/markup/html.ts'

const CLOCK_MS = 1000
const CLOCK_FROM_SECONDS = 3
const WAIT_MS = 5000

/** Updates the clocks on the page, and the remaining time in the strip. */
export function startAnnouncing(): void {
  setInterval(moveClocks, CLOCK_MS)
  setInterval(() => {
    const until = openStory()?.waiting?.until
    if (until && until > Date.now() - WAIT_MS) redraw('strip')
  }, WAIT_MS)
}

/** Announces a text to users of screen readers. */
export function announce(text: string): void {
  byIdOrNew('anLive', { className: 'unseen', role: 'status' }).textContent = text
}

/** Each clock counts from the time in its `data-since`. */
function moveClocks(): void {
  for (const el of document.querySelectorAll<HTMLElement>('.elapsed')) {
    const seconds = Math.floor((Date.now() - Number(el.dataset.since)) / 1000)
    draw(el, html`${seconds >= CLOCK_FROM_SECONDS && ` · ${seconds}s`}`)
  }
}
