import { startDiff } from './diff/start.ts'
import { startMap } from './map/start.ts'

/** Puts map, pane and diff in place. Draws nothing. */
export function startReview(): void {
  startMap()
  startDiff()
}
