import type { WorkItem } from '../../../common/records/work.ts'
import { visibleChanges } from '../../core/change/changes.ts'
import { listFlags } from '../../core/state/state.ts'

const WARMUP_MS = 20_000
const WARMUP_MAX_MS = 180_000

const seenChanges = new Set<string>()

/** The change has been analysed, or can't be. */
export const isRead = ({ summary, analysisError }: WorkItem) => Boolean(summary || analysisError)

/** The page knows news from old: it has looked for a while, and what was there at first has been analysed. */
export function notificationsOn(): boolean {
  if (listFlags.notesOn) return true
  const elapsed = Date.now() - listFlags.notesFrom
  if (elapsed < WARMUP_MS) return false
  const busy = () => visibleChanges().some((change) => seenChanges.has(change.id) && !isRead(change))
  if (elapsed < WARMUP_MAX_MS && busy()) return false
  listFlags.notesOn = true
  return true
}

/** Takes note of a listed change. True: it came since the page knows news from old. */
export function isNew(id: string): boolean {
  const news = !seenChanges.has(id) && notificationsOn()
  seenChanges.add(id)
  return news
}
