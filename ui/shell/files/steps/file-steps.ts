import { changeOpen } from '../../../core/change/changes.ts'
import { redraw } from '../../../core/state/redraw.ts'
import { historyState } from '../../../core/state/state.ts'
import { setViewed, viewedState } from '../../../core/viewed.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { plural } from '../../../kit/pieces/text.ts'
import { toast } from '../../../kit/toast.ts'
import { reviewFileOrder } from '../../../review/attention/attention.ts'
import { currentFile, openFileAt } from '../../../review/model/selection.ts'
import { diffState } from '../../../review/model/state.ts'
import { nextFile } from './next-file.ts'

/** Opens the next (1) or previous (-1) file in review order. `markCurrent` marks the current file as viewed first. */
export function stepFile(step: 1 | -1, unviewedOnly: boolean, markCurrent = false): void {
  if (!changeOpen()) return
  const order = reviewFileOrder()
  const current = currentFile()
  const isViewed = (path: string) => viewedState(path) === 'viewed'
  if (markCurrent && current !== undefined && order.includes(current) && !isViewed(current)) {
    void setViewed(current, true)
  }
  const counts = (path: string) => !unviewedOnly || !isViewed(path)
  if (!order.some(counts)) {
    redraw('header')
    toast(`All ${plural(order.length, 'file')} viewed`)
    return
  }
  const next = nextFile(order, current, step, counts, unviewedOnly)
  if (next === undefined || next === current) toast(`That was the ${step > 0 ? 'last' : 'first'} file`)
  else openFile(next)
}

/** Opens a file at the top of its diff. Consecutive calls share one entry in the history. */
export function openFile(path: string): void {
  diffState.diffCursors.delete(path)
  historyState.replaceNextVisit = true
  openFileAt(path, undefined, { compose: false })
  // Files that aren't on the map open nothing, so the flag could still be set.
  historyState.replaceNextVisit = false
  byId('pane').scrollTop = 0
}
