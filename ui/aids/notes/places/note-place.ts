import type { PageBox } from '../../../../common/records/page-notes.ts'
import type { Point } from '../../browser/stream/overlay.ts'

const EDGE = 8
const BESIDE = 14

interface Size {
  w: number
  h: number
}

/** Returns the position of a popup: next to its box, or else below or above it, and never lower than `bottom`. */
export function placeNote(box: PageBox, popup: Size, stage: Size, bottom = stage.h): { left: number; top: number } {
  const right = box.x + box.w + BESIDE
  const leftOf = box.x - popup.w - BESIDE
  const [left, top] =
    right + popup.w <= stage.w - EDGE
      ? [right, box.y]
      : leftOf >= EDGE
        ? [leftOf, box.y]
        : [Math.max(EDGE, Math.min(box.x + 12, stage.w - popup.w - EDGE)), aboveOrBelow(box, popup, bottom)]
  return { left, top: Math.min(Math.max(top, EDGE), bottom - popup.h - EDGE) }
}

function aboveOrBelow(box: PageBox, popup: Size, bottom: number): number {
  const below = box.y + box.h + 10
  return below + popup.h <= bottom - EDGE ? below : Math.max(EDGE, box.y - popup.h - 10)
}

export const holds = ({ x, y, w, h }: PageBox, at: Point): boolean =>
  at.x >= x && at.x <= x + w && at.y >= y && at.y <= y + h

export function boxBetween(a: Point, b: Point): PageBox {
  return { x: Math.min(a.x, b.x), y: Math.min(a.y, b.y), w: Math.abs(a.x - b.x), h: Math.abs(a.y - b.y) }
}
