import type { MapBox } from '../../model/map-records.ts'

export const BOX_W = 224
export const BOX_H = 60
/** Space at the left and right of the map. */
const MAP_PAD = 16
const FOCUS_MARGIN = 24
/** Space before and after boxes that are brought into view, with room for the column heads and the zoom bar. */
const MARGINS = { x: [MAP_PAD, FOCUS_MARGIN], y: [36, 56] } as const
/** Below this zoom, boxes show only their names and are closer together. */
export const COMPACT_ZOOM = 0.5
export const MIN_ZOOM = 0.4
export const MAX_ZOOM = 2
const COMPACT_H = 28
const COMPACT_Y = 36 / 76
const COMPACT_TOP = 40
const OPEN_FOLD_H = 32
/** How much of the map always stays visible. */
const HELD = 80
const FIT_PADDING = 0.06

export interface Rect {
  x: number
  y: number
  width: number
  height: number
}

export interface Size {
  width: number
  height: number
}

export interface Viewport {
  x: number
  y: number
  zoom: number
}

/** The boxes that the user has moved or resized, by id, in full size. */
export type SavedLayout = Readonly<Record<string, { x: number; y: number; w: number; h: number }>>

export function boxRect(box: MapBox, saved: SavedLayout, compact: boolean): Rect {
  const own = saved[box.id]
  const { x, y } = own ?? box
  if (compact) return { x, y: y * COMPACT_Y, width: BOX_W, height: COMPACT_H }
  return { x, y, width: own?.w ?? BOX_W, height: box.compact ? OPEN_FOLD_H : (own?.h ?? BOX_H) }
}

/** Updates the layout after a box was moved or resized. A box at its original place is removed from it. */
export function withMoved(saved: SavedLayout, box: MapBox, rect: Rect): SavedLayout {
  const { [box.id]: _, ...others } = saved
  const { x, y, width: w } = rect
  const h = box.compact ? (saved[box.id]?.h ?? BOX_H) : rect.height
  const isBack = x === box.x && y === box.y && w === BOX_W && h === BOX_H
  return isBack ? others : { ...others, [box.id]: { x, y, w, h } }
}

export function boundsOf(rects: readonly Rect[]): Rect {
  const x = Math.min(...rects.map((rect) => rect.x))
  const y = Math.min(...rects.map((rect) => rect.y))
  return {
    x,
    y,
    width: Math.max(...rects.map((rect) => rect.x + rect.width)) - x,
    height: Math.max(...rects.map((rect) => rect.y + rect.height)) - y,
  }
}

/** Returns the initial view: the whole map if that needs little shrinking, otherwise its left part at full size. */
export function firstView(boxes: readonly MapBox[], area: Size): Viewport {
  const width = Math.max(0, ...boxes.map((box) => box.x)) + BOX_W + MAP_PAD
  const zoom = Math.min(1, area.width / width)
  return { x: 0, y: 8, zoom: zoom >= 0.9 ? zoom : 1 }
}

/**
 * Adjusts the view after boxes have become compact or full-size. This moves them, so the view would show another part
 * of the map.
 */
export function settledView(
  boxes: readonly MapBox[],
  saved: SavedLayout,
  { x, y, zoom }: Viewport,
  area: Size,
): Viewport {
  const compact = zoom < COMPACT_ZOOM
  const bounds = boundsOf(boxes.map((box) => boxRect(box, saved, compact)))
  const atTop = COMPACT_TOP - bounds.y * zoom
  if (compact) return { x, y: atTop, zoom }
  const middle = area.height / 2
  const sameMiddle = middle - (middle - y) / COMPACT_Y
  const atBottom = area.height - FOCUS_MARGIN - (bounds.y + bounds.height) * zoom
  return { x, y: Math.min(atTop, Math.max(atBottom, sameMiddle)), zoom }
}

/** Moves a view back to the boxes, because zooming around its center may leave them outside. */
export function withBoxes(boxes: readonly MapBox[], saved: SavedLayout, view: Viewport, area: Size): Viewport {
  return movedInto(boxes, saved, view, {
    x: (start, end) => [area.width - FOCUS_MARGIN - end, MAP_PAD - start],
    y: (start, end) => [area.height - FOCUS_MARGIN - end, COMPACT_TOP - start],
  })
}

/** Moves a view back, so that a part of the map stays visible. */
export function heldView(boxes: readonly MapBox[], saved: SavedLayout, view: Viewport, area: Size): Viewport {
  return movedInto(boxes, saved, view, {
    x: (start, end) => [HELD - end, area.width - HELD - start],
    y: (start, end) => [HELD - end, area.height - HELD - start],
  })
}

/** Returns the limits of an offset, given where the boxes start and end on the screen at offset 0. */
type Room = (start: number, end: number) => [least: number, most: number]

function movedInto(
  boxes: readonly MapBox[],
  saved: SavedLayout,
  view: Viewport,
  room: Record<'x' | 'y', Room>,
): Viewport {
  if (boxes.length === 0) return view
  const { zoom } = view
  const { x, y, width, height } = boundsOf(boxes.map((box) => boxRect(box, saved, zoom < COMPACT_ZOOM)))
  const within = (offset: number, [least, most]: [number, number]) => Math.min(most, Math.max(least, offset))
  const next = {
    x: within(view.x, room.x(x * zoom, (x + width) * zoom)),
    y: within(view.y, room.y(y * zoom, (y + height) * zoom)),
    zoom,
  }
  return next.x === view.x && next.y === view.y ? view : next
}

/** Returns the view at another zoom with the same center. */
export function zoomedView({ x, y, zoom }: Viewport, wanted: number, { width, height }: Size): Viewport {
  const next = Math.max(MIN_ZOOM, Math.min(wanted, MAX_ZOOM))
  const moved = (offset: number, all: number) => all / 2 - ((all / 2 - offset) * next) / zoom
  return { x: moved(x, width), y: moved(y, height), zoom: next }
}

/** Returns the view at another zoom, in which a box keeps its place on the screen but stays below the column heads. */
export function zoomedOn(box: MapBox, saved: SavedLayout, view: Viewport, wanted: number): Viewport {
  const next = Math.max(MIN_ZOOM, Math.min(wanted, MAX_ZOOM))
  const placeAt = (zoom: number) => {
    const { x, y, width, height } = boxRect(box, saved, zoom < COMPACT_ZOOM)
    return { top: y * zoom, x: (x + width / 2) * zoom, y: (y + height / 2) * zoom }
  }
  const [before, after] = [placeAt(view.zoom), placeAt(next)]
  const belowHeads = COMPACT_TOP - after.top
  return { x: view.x + before.x - after.x, y: Math.max(belowHeads, view.y + before.y - after.y), zoom: next }
}

/**
 * Returns a view of the whole map, or of as much as is readable, starting at the first box. The top row is below the
 * column heads.
 */
export function fitView(boxes: readonly MapBox[], saved: SavedLayout, area: Size): Viewport {
  if (boxes.length === 0) return firstView(boxes, area)
  const shrunk = (compact: boolean, most: number) => {
    const bounds = boundsOf(boxes.map((box) => boxRect(box, saved, compact)))
    const room = 1 - 2 * FIT_PADDING
    const wanted = Math.min((area.width * room) / bounds.width, (area.height * room) / bounds.height)
    const zoom = Math.max(MIN_ZOOM, Math.min(wanted, most))
    const left = Math.max(MAP_PAD, (area.width - bounds.width * zoom) / 2)
    return { x: left - bounds.x * zoom, y: COMPACT_TOP - bounds.y * zoom, zoom }
  }
  const full = shrunk(false, 1)
  // Boxes are only compact below this zoom.
  return full.zoom >= COMPACT_ZOOM ? full : shrunk(true, COMPACT_ZOOM - 0.01)
}

/**
 * Returns the view that shows these boxes, or undefined if they are visible. Includes their neighbors if there is
 * enough space. `map` is the area with all boxes.
 */
export function viewOn(
  focus: readonly Rect[],
  neighbors: readonly Rect[],
  map: Rect,
  view: Viewport,
  area: Size,
): Viewport | undefined {
  const here = onScreen(boundsOf(focus), view)
  if (isInside(here, area)) return undefined
  const wanted = onScreen(boundsOf([...focus, ...neighbors]), view)
  const fits = (length: number, all: number, [before, after]: Margins) => length <= all - before - after
  if (fits(wanted.width, area.width, MARGINS.x) && fits(wanted.height, area.height, MARGINS.y)) {
    const x = leastMove(wanted.x, wanted.width, area.width, MARGINS.x)
    return { ...view, x: view.x + x, y: view.y + leastMove(wanted.y, wanted.height, area.height, MARGINS.y) }
  }
  const rowSeen = leastMove(here.y, here.height, area.height, MARGINS.y) === 0
  const all = onScreen(map, { ...view, x: 0 })
  const lastAtRight = area.width - MAP_PAD - all.x - all.width
  return {
    ...view,
    // Don't show the empty space before the first column or after the last one.
    x: Math.min(MAP_PAD - all.x, Math.max(lastAtRight, view.x + area.width * 0.15 - here.x)),
    y: rowSeen ? view.y : view.y + area.height * 0.3 - here.y,
  }
}

function onScreen({ x, y, width, height }: Rect, view: Viewport): Rect {
  const { zoom } = view
  return { x: x * zoom + view.x, y: y * zoom + view.y, width: width * zoom, height: height * zoom }
}

/** Whether any part of it is visible. */
export function isInSight(rect: Rect, view: Viewport, area: Size): boolean {
  const { x, y, width, height } = onScreen(rect, view)
  return x + width > 0 && x < area.width && y + height > 0 && y < area.height
}

function isInside({ x, y, width, height }: Rect, area: Size): boolean {
  return leastMove(x, width, area.width, MARGINS.x) === 0 && leastMove(y, height, area.height, MARGINS.y) === 0
}

type Margins = readonly [before: number, after: number]

/** Returns the shortest movement that makes something clear both edges. */
function leastMove(start: number, length: number, all: number, [before, after]: Margins): number {
  if (start < before) return before - start
  return Math.min(0, all - after - start - length)
}

export function zoomClass(zoom: number): string {
  if (zoom < 0.3) return 'z-low z-tiny'
  if (zoom < COMPACT_ZOOM) return 'z-low'
  return zoom < 0.8 ? 'z-mid' : ''
}

export interface MapColumn {
  label: string
  x: number
}

/** A button that leads to the columns out of view on one side. */
export interface ColumnJump {
  count: number
  /** The view's `x` that shows the nearest of them. */
  x: number
}

/** Columns count as out of view if less than this share of their width is visible. */
const SEEN = 0.6

export function columnJumps(
  columns: readonly MapColumn[],
  { x, zoom }: Viewport,
  width: number,
): { left?: ColumnJump; right?: ColumnJump } {
  const boxWidth = BOX_W * zoom
  const lefts = columns.map((column) => column.x * zoom + x)
  const isSeen = (left: number) => Math.min(left + boxWidth, width) - Math.max(left, 0) >= boxWidth * SEEN
  const right = lefts.filter((left) => !isSeen(left) && left > 0)
  const left = lefts.filter((left) => !isSeen(left) && left + boxWidth < width)
  return {
    ...(left.length > 0 && { left: { count: left.length, x: x + MAP_PAD - left.at(-1)! } }),
    ...(right.length > 0 && { right: { count: right.length, x: x + width - MAP_PAD - boxWidth - right[0]! } }),
  }
}
