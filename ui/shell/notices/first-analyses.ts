import type { WorkItem } from '../../../common/records/work.ts'
import { changeTitle } from '../../core/change/changes.ts'
import { mayNotify } from '../../core/notices.ts'
import { isNew, isRead } from '../open/old-and-new.ts'
import { notify, tellOfChanges } from './notify.ts'
import { readyNotice } from './texts.ts'

const awaitingFirstAnalysis = new Set<string>()

const tellReady = tellOfChanges(readyNotice)

/** Notifies the user when new changes can be reviewed, or can't be analyzed. */
export function watchFirstAnalyses(changes: readonly WorkItem[]): void {
  for (const change of changes) {
    if (isNew(change.id)) awaitingFirstAnalysis.add(change.id)
    if (!isRead(change) || !awaitingFirstAnalysis.delete(change.id) || !mayNotify(change.id)) continue
    if (change.analysisError) notify(`Couldn’t analyze ${changeTitle(change)}`, change.analysisError, change.id)
    else tellReady(change)
  }
}
