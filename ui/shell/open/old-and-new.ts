import type { WorkItem } from '../../../common/records/work.ts'
import { visibleChanges } from '../../core/change/changes.ts'
import { listFlags } from '../../core/state/state.ts'

const WARMUP_MS = 20_000
const WARMUP_MAX_MS = 180_000

const seenChanges = new Set<string>()

/** Whether the change has been analyzed, or can't be. */
export const isRead = ({ summary, analysisError }: WorkItem) => Boolean(summary || analysisError)

/** Whether new changes can be told from old ones: some time has passed, and the first changes are analyzed. */
export function notificationsOn(): boolean {
  if (listFlags.notesOn) return true
  const elapsed = Date.now() - listFlags.notesFrom
  if (elapsed < WARMUP_MS) return false
  const busy = () => visibleChanges().some((change) => seenChanges.has(change.id) && !isRead(change))
  if (elapsed < WARMUP_MAX_MS && busy()) return false
  listFlags.notesOn = true
  return true
}

/** Marks a listed change as seen. Returns whether it is new, which is never the case while the page is starting. */
export function isNew(id: string): boolean {
  const news = !seenChanges.has(id) && notificationsOn()
  seenChanges.add(id)
  return news
}
