import { changeOpen } from '../../core/change/changes.ts'
import { wideMode } from '../../core/state/review-state.ts'

/** Whether a change is open and its map is visible. */
export function mapShown(): boolean {
  return changeOpen() && !wideMode.on
}
