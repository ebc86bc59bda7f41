import type { FileGroup } from '../../core/state/review-state.ts'
import type { PanelTab } from '../../core/state/state.ts'

/** A place that the user has visited. */
export interface Place {
  /** The change id, or "atlas" for the Codebase page. */
  change: string
  path: readonly string[]
  tab: PanelTab
  /** The pane's scroll position in pixels. */
  y: number
  /** The group of files that the pane showed instead of a node. */
  group?: FileGroup
}

/** The visited places in order. `at` is the index of the current one, or -1. */
export interface Visits {
  places: readonly Place[]
  at: number
}

const MOST = 100

/** Ignores the scroll position, since the pane is also redrawn while the user scrolls. */
function isSame(place: Place, other: Place | undefined): boolean {
  const key = ({ change, path, tab, group }: Place) => JSON.stringify([change, path, tab, group])
  return other !== undefined && key(place) === key(other)
}

/** Adds a place after the current one, or replaces it. Removes the places ahead. */
export function withVisit(visits: Visits, place: Place, replace = false): Visits {
  const { places, at } = visits
  const present = places[at]
  if (isSame(place, present)) return visits
  if (replace && present) return { places: places.with(at, place), at }
  const kept = [...places.slice(0, at + 1), place].slice(-MOST)
  return { places: kept, at: kept.length - 1 }
}

/** Saves the scroll position of the current place. */
export function leave({ places, at }: Visits, y: number): Visits {
  const present = places[at]
  return { places: present ? places.with(at, { ...present, y }) : places, at }
}

/** Returns the index of the nearest place in a direction that still exists, or -1. */
export function nextVisit({ places, at }: Visits, step: 1 | -1, isThere: (place: Place) => boolean): number {
  let next = at + step
  while (places[next] && !isThere(places[next]!)) next += step
  return places[next] ? next : -1
}
