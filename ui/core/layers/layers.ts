/** "done" means closed by code. */
type Why = 'escape' | 'outside' | 'done'

/** A sheet, menu or popover on top of the page. */
export interface Layer {
  /** Returns the current element. Null means that the layer is gone. */
  el(): Element | null
  /** Selector of elements outside of the layer that don't close it when clicked, such as its button. */
  button?: string
  /** Returns what the layer belongs to. When the value changes, the layer counts as closed. */
  about?(): unknown
  modal?: boolean
  /** Handles a key before the shortcuts do. Returns true if it did. */
  keys?(event: KeyboardEvent): boolean
  /** Whether a shortcut works while the layer is open. Default: all, or none if the layer is modal. */
  shortcuts?(id: string): boolean
  /** Escape follows the page's own closing order instead of closing this layer first. */
  cascade?: boolean
  /** Redraws the layer after it was opened or closed. */
  draw?(): void
  /** Called after closing. */
  close?(why: Why): void
}

interface OpenLayer {
  layer: Layer
  about: unknown
}

/** Open layers, the frontmost last. */
let open: OpenLayer[] = []
let hearsClicks = false

/** Must be above the `z-index` of sheets in the styles. */
const OVER_SHEETS = 60
let modalsClosed = () => {}

/** Opens a layer, or brings it to the front. Closes other menus and popovers, except those that contain its button. */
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

/** Moves a layer in front of the modal sheet that it was opened from. */
function raise(layer: Layer): void {
  const el = layer.el()
  if (!(el instanceof HTMLElement)) return
  const isOver = open.some((other) => other.layer !== layer && other.layer.modal && !other.layer.el()?.contains(el))
  el.style.zIndex = isOver ? String(OVER_SHEETS + open.length) : ''
}

/** Does nothing if the layer isn't open. */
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

/** Passes a key to the frontmost layer. Returns true if it was handled. */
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

export function layersAllow(shortcut: string): boolean {
  return openLayers().every((layer) => layer.shortcuts?.(shortcut) ?? !layer.modal)
}

export function frontModal(): Element | undefined {
  return (
    openLayers()
      .findLast((layer) => layer.modal)
      ?.el() ?? undefined
  )
}

/**
 * The frontmost modal sheet and the layers above it, which are the only elements that may have the focus. Empty without a
 * modal sheet.
 */
export function focusHolders(): Element[] {
  const layers = openLayers()
  const modal = layers.findLastIndex((layer) => layer.modal)
  return modal < 0 ? [] : layers.slice(modal).map((layer) => layer.el()!)
}

/** Sets the function to call when the last modal sheet was closed. */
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
  // Use the capture phase: the click's own handlers may redraw the clicked element or open a layer.
  addEventListener('click', (event) => (left = layersLeftBy(event)), true)
  addEventListener('click', () => {
    for (const layer of left) closeLayer(layer, 'outside')
  })
}

/** Returns the layers to close after a click: all in front of the first one that is modal or was clicked. */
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

/** Positions a menu below its button, within the window. Call this after each redraw. */
export function placeBelow(el: HTMLElement, anchor: Element, { gap = 4, ...place }: Place): void {
  const button = anchor.getBoundingClientRect()
  Object.assign(el.style, { ...beside(button, place), top: `${Math.round(button.bottom + gap)}px` })
}

/** The same above the button. */
export function placeAbove(el: HTMLElement, anchor: Element, { gap = 6, ...place }: Place): void {
  const button = anchor.getBoundingClientRect()
  Object.assign(el.style, { ...beside(button, place), bottom: `${Math.round(innerHeight - button.top + gap)}px` })
}

function beside({ left, right }: DOMRect, { width, align }: Place) {
  const wanted = align === 'left' ? left : right - width
  const inWindow = Math.max(EDGE, Math.min(wanted, innerWidth - width - EDGE))
  return { position: 'fixed', width: `${width}px`, left: `${Math.round(inWindow)}px` }
}
