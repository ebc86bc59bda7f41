import type { FileGroup } from '../../core/state/review-state.ts'
import type { PanelTab } from '../../core/state/state.ts'

/** Somewhere that the person has been. */
export interface Place {
  /** A change's id, or "atlas" for the Codebase page. */
  change: string
  path: readonly string[]
  tab: PanelTab
  /** How far the pane was scrolled, in pixels. */
  y: number
  /** The files that the pane listed in place of a node. */
  group?: FileGroup
}

/** The places in their order, and which of them is the present one; -1 while there is none. */
export interface Visits {
  places: readonly Place[]
  at: number
}

const MOST = 100

/** The scroll doesn't count: the pane is drawn again and again while it is read. */
function isSame(place: Place, other: Place | undefined): boolean {
  const key = ({ change, path, tab, group }: Place) => JSON.stringify([change, path, tab, group])
  return other !== undefined && key(place) === key(other)
}

/** The visits with a new place, which may take the present one's stead. */
export function withVisit(visits: Visits, place: Place, replace = false): Visits {
  const { places, at } = visits
  const present = places[at]
  if (isSame(place, present)) return visits
  if (replace && present) return { places: places.with(at, place), at }
  const kept = [...places.slice(0, at + 1), place].slice(-MOST)
  return { places: kept, at: kept.length - 1 }
}

/** Notes how far the pane is scrolled at the present place. */
export function leave({ places, at }: Visits, y: number): Visits {
  const present = places[at]
  return { places: present ? places.with(at, { ...present, y }) : places, at }
}

/** The nearest place in a direction that can still be gone to; -1 for none. */
export function nextVisit({ places, at }: Visits, step: 1 | -1, isThere: (place: Place) => boolean): number {
  let next = at + step
  while (places[next] && !isThere(places[next]!)) next += step
  return places[next] ? next : -1
}
