import type { MapBox } from '../../model/map-records.ts'
import { boxRect, type Rect, type SavedLayout, withMoved } from './geometry.ts'
import { readLayout } from './saved-layout.ts'

/** The boxes that the user has moved, and the one that is being moved. */
export interface Arrangement {
  saved: SavedLayout
  moving: { box: MapBox; rect: Rect } | null
}

/** A box is moved or resized, it is dropped, or all boxes return to their original places. */
export type ArrangementChange = { box: MapBox; rect: Partial<Rect> } | 'drop' | 'reset'

export function startArrangement(mapKey: string): Arrangement {
  return { saved: readLayout(mapKey), moving: null }
}

export function arrange({ saved, moving }: Arrangement, change: ArrangementChange): Arrangement {
  if (change === 'reset') return { saved: {}, moving: null }
  if (change === 'drop') return { saved: moving ? withMoved(saved, moving.box, moving.rect) : saved, moving: null }
  const { box, rect } = change
  const before = moving?.box.id === box.id ? moving.rect : boxRect(box, saved, false)
  return { saved, moving: { box, rect: { ...before, ...rect } } }
}
