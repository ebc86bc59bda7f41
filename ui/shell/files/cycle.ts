import { visibleChanges, workingAgent } from '../../core/change/changes.ts'
import { archivedChanges, pageState } from '../../core/state/state.ts'
import { toast } from '../../kit/toast.ts'
import { listOrder } from '../changes/list-order.ts'
import { openChange } from '../open/open-change.ts'
import { needsYou } from '../open/waiting.ts'

/**
 * Opens the next (1) or previous (-1) change. With `needingYou`, considers only changes that need the user or have a
 * working agent.
 */
export function cycleChanges(step: 1 | -1, needingYou: boolean): void {
  const ids = needingYou ? pressingChanges() : listOrder().filter((id) => !archivedChanges.has(id))
  const next = nextOf(ids, pageState.openId, step)
  if (next === undefined) toast(needingYou ? 'Nothing needs you right now' : 'No other changes')
  else openChange(next)
}

function pressingChanges(): string[] {
  const visible = visibleChanges()
  const working = visible.filter((change) => !needsYou(change) && workingAgent(change))
  return [...visible.filter(needsYou), ...working].map((change) => change.id)
}

/** Wraps around at the ends. If `from` isn't in the list, returns the first id, or backwards the last one. */
function nextOf(ids: readonly string[], from: string | null, step: 1 | -1): string | undefined {
  const at = ids.indexOf(from ?? '')
  return at < 0 ? ids.at(step > 0 ? 0 : -1) : ids[(at + step + ids.length) % ids.length]
}
