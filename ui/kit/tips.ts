import { draw } from './markup/draw.ts'
import { type Html, html, trusted } from './markup/html.ts'
import { keysHtml } from './pieces/keys.ts'

const EDGE = 8
const GAP = 6

/** The maximum number of characters on a single line. */
const LONG = 70

let tip: HTMLElement | undefined
let tipTimer: ReturnType<typeof setTimeout> | undefined

/** Shows the tips of elements with `data-tip` when the pointer is over them. Call it once. */
export function startTips(): void {
  tip = document.createElement('div')
  tip.className = 'ktip'
  tip.hidden = true
  document.body.append(tip)
  let pressedAt = ''
  document.addEventListener('pointerover', ({ target, buttons, clientX, clientY }) => {
    clearTimeout(tipTimer)
    // Don't show a tip for what a click has moved under the pointer: it would cover other new content.
    if (pressedAt === `${clientX},${clientY}`) return
    // Don't show tips while the user is dragging: they would cover the result.
    const el = target instanceof Element && buttons === 0 ? target.closest<HTMLElement>('[data-tip]') : null
    if (!el?.dataset.tip) hideTip()
    else if (el.dataset.tipDelay && tip!.hidden) {
      tipTimer = setTimeout(() => el.matches(':hover') && showTip(el), Number(el.dataset.tipDelay))
    } else showTip(el)
  })
  document.addEventListener(
    'pointerdown',
    ({ clientX, clientY }) => {
      pressedAt = `${clientX},${clientY}`
      hideTip()
    },
    true,
  )
}

function hideTip(): void {
  clearTimeout(tipTimer)
  tip!.hidden = true
}

/** Shows the tip of an element with `data-tip`, and the shortcut in its `data-key`. */
export function showTip(el: HTMLElement): void {
  if (!tip) return
  const { tip: text = '', key } = el.dataset
  const many = text.includes('\n')
  draw(tip, html`<span class="tt">${many ? text.split('\n').map(lineHtml) : text}</span>${key && keysHtml(key)}`)
  tip.classList.toggle('multi', many)
  tip.classList.toggle('long', !many && text.length > LONG)
  tip.hidden = false
  const size = tip.getBoundingClientRect()
  const region = el.closest('.mapwrap, aside, .side')?.getBoundingClientRect()
  const { left, top } = placeTip(el.getBoundingClientRect(), size, region, { width: innerWidth, height: innerHeight })
  tip.style.left = `${left}px`
  tip.style.top = `${top}px`
}

/** A part that words of a sentence don't have, such as a slash, an extension or a capital letter after a small one. */
const NAME = /[/_:]|\.\w|[a-z][A-Z]/

/** The first line is usually a name or a path. Paths may wrap after each slash. */
function lineHtml(line: string, at: number): Html {
  const parts = line.split('/').flatMap((part, nth) => (nth > 0 ? ['/', trusted('<wbr>'), part] : [part]))
  return html`${at > 0 && '\n'}<span class="${!/\s/.test(line) && (at === 0 || NAME.test(line)) && 'code'}">${parts}</span>`
}

interface Size {
  width: number
  height: number
}

/** Places a tip below its element, or above it if it would leave the window. It stays within `region` if it fits. */
export function placeTip(
  of: Pick<DOMRect, 'left' | 'top' | 'bottom' | 'width'>,
  size: Size,
  region: Pick<DOMRect, 'left' | 'right'> | undefined,
  view: Size,
): { left: number; top: number } {
  const below = of.bottom + GAP
  const top = below + size.height > view.height - EDGE ? Math.max(EDGE, of.top - GAP - size.height) : below
  const from = (region?.left ?? 0) + EDGE
  const inRegion = (region?.right ?? view.width) - size.width - EDGE
  const to = inRegion < from ? view.width - size.width - EDGE : inRegion
  const centered = of.left + of.width / 2 - size.width / 2
  return { left: Math.max(EDGE, Math.min(Math.max(centered, from), to)), top }
}
