/** How a layer was closed; "done" is by the room itself. */
type Why = 'escape' | 'outside' | 'done'

/** A sheet, menu or popover that lies over the page. */
export interface Layer {
  /** Looked up each time; nothing there: the layer has gone. */
  el(): Element | null
  /** Selector of what also counts as inside, such as the button that opens it. */
  button?: string
  /** What it hangs on. When that has become something else, the layer has gone. */
  about?(): unknown
  modal?: boolean
  /** Asked before the shortcut table; true: it was mine. */
  keys?(event: KeyboardEvent): boolean
  /** The shortcuts that still work. By default none under a modal layer, else all. */
  shortcuts?(id: string): boolean
  /** Escape leaves it to the page's own order of closing. */
  cascade?: boolean
  /** Draws the view that it is a part of, which asks `isOpen`: called when the layer was opened and when it was closed. */
  draw?(): void
  /** What else there is to do when it was closed. */
  close?(why: Why): void
}

interface OpenLayer {
  layer: Layer
  about: unknown
}

/** The one opened last is in front. */
let open: OpenLayer[] = []
let hearsClicks = false

/** Above the level that the styles give to sheets. */
const OVER_SHEETS = 60
let modalsClosed = () => {}

/**
 * Puts a layer in front until it is closed; opening the same one again brings it to the front. Menus and popovers that
 * it doesn't hang on close.
 */
export function openLayer(layer: Layer): void {
  if (!hearsClicks) startOutsideClicks()
  if (!layer.modal) {
    const buttons = layer.button ? [...document.querySelectorAll(layer.button)] : []
    for (const other of openLayers()) {
      const isUnder = other === layer || other.modal || buttons.some((button) => other.el()!.contains(button))
      if (!isUnder) closeLayer(other, 'outside')
    }
  }
  open = [...open.filter((other) => other.layer !== layer), { layer, about: layer.about?.() }]
  layer.draw?.()
  raise(layer)
}

/** Puts a layer that was opened over a modal sheet in front of that, where the styles would have it behind. */
function raise(layer: Layer): void {
  const el = layer.el()
  if (!(el instanceof HTMLElement)) return
  const isOver = open.some((other) => other.layer !== layer && other.layer.modal && !other.layer.el()?.contains(el))
  el.style.zIndex = isOver ? String(OVER_SHEETS + open.length) : ''
}

/** Does nothing when it isn't open. */
export function closeLayer(layer: Layer, why: Why = 'done'): void {
  if (!open.some((other) => other.layer === layer)) return
  open = open.filter((other) => other.layer !== layer)
  layer.draw?.()
  layer.close?.(why)
  if (layer.modal && !frontModal()) modalsClosed()
}

export function toggleLayer(layer: Layer): void {
  if (isOpen(layer)) closeLayer(layer)
  else openLayer(layer)
}

export function isOpen(layer: Layer): boolean {
  return open.some((other) => other.layer === layer && other.about === layer.about?.())
}

/** Gives a key to the layer in front. True: the layer took it, and it is no shortcut. */
export function layerTakes(event: KeyboardEvent): boolean {
  const front = openLayers().at(-1)
  if (!front) return false
  if (front.keys?.(event)) return true
  if (event.key !== 'Escape' || front.cascade) return false
  event.preventDefault()
  event.stopImmediatePropagation()
  closeLayer(front, 'escape')
  return true
}

/** Whether the open layers let a shortcut work. */
export function layersAllow(shortcut: string): boolean {
  return openLayers().every((layer) => layer.shortcuts?.(shortcut) ?? !layer.modal)
}

/** The modal sheet that is in front. */
export function frontModal(): Element | undefined {
  return (
    openLayers()
      .findLast((layer) => layer.modal)
      ?.el() ?? undefined
  )
}

/** The modal sheet in front and what was opened over it, which alone may hold the focus; nothing without one. */
export function focusHolders(): Element[] {
  const layers = openLayers()
  const modal = layers.findLastIndex((layer) => layer.modal)
  return modal < 0 ? [] : layers.slice(modal).map((layer) => layer.el()!)
}

/** Says what happens when no modal sheet is open any more. */
export function onModalsClosed(run: () => void): void {
  modalsClosed = run
}

function openLayers(): Layer[] {
  open = open.filter(({ layer }) => layer.el() && isOpen(layer))
  return open.map(({ layer }) => layer)
}

function startOutsideClicks(): void {
  hearsClicks = true
  let left: Layer[] = []
  // Judged before the click's own handlers: they may draw anew what was clicked, or open a layer.
  addEventListener('click', (event) => (left = layersLeftBy(event)), true)
  addEventListener('click', () => {
    for (const layer of left) closeLayer(layer, 'outside')
  })
}

/** From the front down to the first that the click is in, or that is modal. */
function layersLeftBy(event: Event): Layer[] {
  const path = event.composedPath()
  const isIn = ({ el, button }: Layer) =>
    path.includes(el()!) || (button && path.some((at) => at instanceof Element && at.matches(button)))
  const fromFront = openLayers().toReversed()
  const stays = fromFront.findIndex((layer) => layer.modal || isIn(layer))
  return stays < 0 ? fromFront : fromFront.slice(0, stays)
}

const EDGE = 8

interface Place {
  width: number
  align: 'left' | 'right'
  gap?: number
}

/** Puts a menu under its button, inside the window. Call it after each drawing of the menu. */
export function placeBelow(el: HTMLElement, anchor: Element, { gap = 4, ...place }: Place): void {
  const button = anchor.getBoundingClientRect()
  Object.assign(el.style, { ...beside(button, place), top: `${Math.round(button.bottom + gap)}px` })
}

/** The same for what belongs over its button. */
export function placeAbove(el: HTMLElement, anchor: Element, { gap = 6, ...place }: Place): void {
  const button = anchor.getBoundingClientRect()
  Object.assign(el.style, { ...beside(button, place), bottom: `${Math.round(innerHeight - button.top + gap)}px` })
}

function beside({ left, right }: DOMRect, { width, align }: Place) {
  const wanted = align === 'left' ? left : right - width
  const inWindow = Math.max(EDGE, Math.min(wanted, innerWidth - width - EDGE))
  return { position: 'fixed', width: `${width}px`, left: `${Math.round(inWindow)}px` }
}
