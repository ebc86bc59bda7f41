import type { WorkItem } from '../../../common/records/work.ts'
import { currentChange } from '../../core/change/changes.ts'
import { redrawPane } from '../../core/state/redraw.ts'
import { exportedPage, marks } from '../../core/state/state.ts'
import type { Around } from './thread-state.ts'

/** When the page noticed that comments of a change are held, by change id. */
const heldSince = new Map<string, number>()

function noteHeld({ id, sendHeld }: WorkItem): number | undefined {
  if (!sendHeld) heldSince.delete(id)
  else if (!heldSince.has(id)) heldSince.set(id, Date.now())
  return heldSince.get(id)
}

/** Returns what the state of the open change's comments currently depends on. */
export function aroundNow(): Around {
  const change = exportedPage ? undefined : currentChange()
  return {
    saved: exportedPage,
    agents: change?.agents ?? [],
    hooks: marks.hooks,
    held: change?.sendHeld === true,
    failure: change?.sendFailure,
    heldSince: change && noteHeld(change),
    now: Date.now(),
  }
}

let refresh: { timer: ReturnType<typeof setTimeout>; due: number } | undefined

/**
 * Redraws the pane when one of its texts is due to change. A single timer is enough, because each redraw sets the next
 * one.
 */
export function redrawAt(due: number): void {
  if (exportedPage || (refresh && refresh.due <= due)) return
  clearTimeout(refresh?.timer)
  const wait = Math.max(1000, due - Date.now() + 50)
  const timer = setTimeout(() => {
    refresh = undefined
    redrawPane()
  }, wait)
  refresh = { timer, due }
}
