import type { WorkItem } from '../../../common/records/work.ts'
import { changeTitle, visibleChanges } from '../../core/changes.ts'
import { listFlags } from '../../core/state.ts'
import { batch } from './batch.ts'
import { mayNotify, notify } from './notify.ts'
import { readyNotice } from './texts.ts'

const WARMUP_MS = 20_000
const WARMUP_MAX_MS = 180_000

const seenChanges = new Set<string>()
const awaitingFirstAnalysis = new Set<string>()

const isRead = ({ summary, analysisError }: WorkItem) => Boolean(summary || analysisError)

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

const tellReady = batch<WorkItem>((changes) => {
  const { title, body } = readyNotice(changes)
  notify(title, body, changes[0]!.id)
})

/** Tells of new changes when they can be reviewed, and when they can't be analysed. */
export function watchFirstAnalyses(changes: readonly WorkItem[]): void {
  for (const change of changes) {
    if (!seenChanges.has(change.id) && notificationsOn()) awaitingFirstAnalysis.add(change.id)
    seenChanges.add(change.id)
    if (!isRead(change) || !awaitingFirstAnalysis.delete(change.id) || !mayNotify(change.id)) continue
    if (change.analysisError) notify(`Couldn’t analyze ${changeTitle(change)}`, change.analysisError, change.id)
    else tellReady(change)
  }
}
