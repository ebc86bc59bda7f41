import { changeOpen } from '../../core/change/changes.ts'
import { wideMode } from '../../core/state/review-state.ts'

/** A change is open, and the pane leaves its map in sight. */
export function mapShown(): boolean {
  return changeOpen() && !wideMode.on
}
