import { changeOpen } from '../../core/changes.ts'
import { ports } from '../../core/ports.ts'

/** A change is open, and the pane leaves its map in sight. */
export function mapShown(): boolean {
  return changeOpen() && !ports.review.state().wide
}
