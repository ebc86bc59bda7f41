import { redraw } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { listFlags, pageState } from '../../core/state/state.ts'
import { makeCurrent } from './bookkeeping.ts'
import { rememberRecent } from './recent-items.ts'
import { loadCurrentView } from './view.ts'

/** Opens a change, or the Codebase page with "atlas". */
export function openChange(id: string): void {
  const isChange = id !== 'atlas'
  // The change may have ended since the page offered it.
  if (isChange && !pageState.changes.some((change) => change.id === id)) return
  listFlags.listCursor = id
  reviewState.fileGroup = null
  if (isChange) rememberRecent(`c:${id}`)
  if (id === pageState.openId) {
    redraw('list')
    return
  }
  makeCurrent(id)
  redraw('list')
  redraw('tree')
  void loadCurrentView()
  if (isChange) pageState.feedback?.hint()
}
