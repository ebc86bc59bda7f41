import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { html } from '../../kit/markup/html.ts'
import { oncePerFrame } from '../../kit/markup/once-per-frame.ts'

interface Point {
  x: number
  y: number
}

let layer: HTMLElement | undefined

/** Adds the layer with the small crosses where the page's lines meet. */
export function startMarks(): void {
  layer = document.createElement('div')
  layer.className = 'crosses'
  document.querySelector('.shell')!.append(layer)
  new ResizeObserver(placeMarks).observe(document.querySelector('header')!)
  byId('pane').addEventListener('scroll', scheduleMarks, { passive: true })
}

export const scheduleMarks = oncePerFrame(placeMarks)

export function placeMarks(): void {
  if (!layer) return
  const points = document.body.classList.contains('wide') ? [] : [...headerMarks(), ...paneMarks()]
  const { left, top } = layer.getBoundingClientRect()
  const at = ({ x, y }: Point) => `left:${Math.round(x - left)}px;top:${Math.round(y - top)}px`
  draw(layer, html`${points.map((point) => html`<i style="${at(point)}"></i>`)}`)
}

/** Returns where the header's lower edge meets the gutters. */
function headerMarks(): Point[] {
  const { height, bottom } = boxOf(document.querySelector('header')!)
  if (height === 0) return []
  return [boxOf(byId('navGutter')), ...(panelShown() ? [boxOf(byId('sideGutter'))] : [])].flatMap((gutter) =>
    gutter.width > 0 && gutter.top <= bottom && gutter.bottom >= bottom ? [{ x: middle(gutter), y: bottom - 1 }] : [],
  )
}

/** Returns where horizontal lines of the panel meet its gutter. */
function paneMarks(): Point[] {
  if (!panelShown()) return []
  const el = byId('pane')
  const pane = boxOf(el)
  const x = middle(boxOf(byId('sideGutter')))
  const isInside = ({ top }: DOMRect) => top > pane.top + 6 && top < pane.bottom - 6
  // Faster than a selector, since the panel may contain a diff of a hundred thousand elements.
  const lines = [...el.getElementsByClassName('psec')]
    .filter((section) => Number.parseFloat(getComputedStyle(section).borderTopWidth) > 0)
    .map(boxOf)
    .filter(isInside)
  const [composer] = el.getElementsByClassName('composer')
  const box = composer && boxOf(composer)
  // A composer that is inset in the panel doesn't touch the gutter.
  const corner = box && box.left <= pane.left + 1 ? box : undefined
  return [
    ...lines.map(({ top }) => ({ x, y: top })),
    ...(corner ? [{ x, y: corner.top }] : []),
    ...(corner && innerWidth - pane.right > 8 ? [{ x: pane.right, y: corner.top }] : []),
  ]
}

/** Whether the panel is next to the map. */
function panelShown(): boolean {
  return !document.body.classList.contains('panel-drawer') && boxOf(document.querySelector('aside')!).width > 0
}

const boxOf = (el: Element) => el.getBoundingClientRect()
const middle = ({ left, width }: DOMRect) => left + width / 2
