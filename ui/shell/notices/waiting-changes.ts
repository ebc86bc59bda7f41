import type { WorkItem } from '../../../common/records/work.ts'
import { mayNotify } from '../../core/notices.ts'
import { notificationsOn } from '../open/old-and-new.ts'
import { reviewAsked, waitingForYou } from '../open/waiting.ts'
import { tellOfChanges } from './notify.ts'
import { waitingNotice } from './texts.ts'

const AGAIN_AFTER_MS = 120_000

const everWaiting = new Set<string>()
let waitingBefore = new Set<string>()
/** The time of the last notification by change id. */
const notifiedAt = new Map<string, number>()

const tellWaiting = tellOfChanges(waitingNotice)

/** Notifies the user when a change is waiting for them again. The first time on this page isn't announced. */
export function watchWaiting(changes: readonly WorkItem[]): void {
  const waiting = changes.filter(waitingForYou)
  const on = notificationsOn()
  for (const change of waiting) {
    const { id } = change
    const known = everWaiting.has(id)
    everWaiting.add(id)
    if (!known || !on || waitingBefore.has(id)) continue
    // New answers have their own notification.
    if (change.openAsks === 0 && !reviewAsked(change)) continue
    tellThatWaits(change)
  }
  waitingBefore = new Set(waiting.map((change) => change.id))
}

/** Notifies the user of a waiting change, unless they are looking at it or were notified recently. */
export function tellThatWaits(change: WorkItem): void {
  const { id } = change
  if (!mayNotify(id) || Date.now() - (notifiedAt.get(id) ?? 0) < AGAIN_AFTER_MS) return
  notifiedAt.set(id, Date.now())
  tellWaiting(change)
}
