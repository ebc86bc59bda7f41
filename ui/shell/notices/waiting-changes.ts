import type { WorkItem } from '../../../common/records/work.ts'
import { askingAgent } from '../../core/change/changes.ts'
import { mayNotify } from '../../core/notices.ts'
import { pageState } from '../../core/state/state.ts'
import { notificationsOn } from '../open/old-and-new.ts'
import { reviewAsked, waitingForYou } from '../open/waiting.ts'
import { tellOfChanges } from './notify.ts'
import { waitingNotice } from './texts.ts'

const AGAIN_AFTER_MS = 120_000

const everWaiting = new Set<string>()
let waitingBefore = new Set<string>()
/** The time of the last notification by change id. */
const notifiedAt = new Map<string, number>()

/** The changes whose agent waited for the user in its terminal at the last check. */
let askingBefore = new Set<string>()

// The user may answer before the notification is sent.
const stillWaits = ({ id }: WorkItem) => pageState.changes.some((change) => change.id === id && waitingForYou(change))

const tellWaiting = tellOfChanges(waitingNotice, stillWaits)

/**
 * Notifies the user when a change is waiting for them again. The first time on this page is only announced if an agent
 * waits in its terminal.
 */
export function watchWaiting(changes: readonly WorkItem[]): void {
  const waiting = changes.filter(waitingForYou)
  const on = notificationsOn()
  for (const change of waiting) {
    const { id } = change
    const known = everWaiting.has(id)
    everWaiting.add(id)
    if (!on) continue
    const isAskedAnew = askingAgent(change) !== undefined && !askingBefore.has(id)
    // New answers have their own notification.
    const waitsAgain = known && !waitingBefore.has(id) && (change.openAsks > 0 || reviewAsked(change))
    if (isAskedAnew || waitsAgain) tellThatWaits(change)
  }
  askingBefore = new Set(waiting.filter(askingAgent).map((change) => change.id))
  waitingBefore = new Set(waiting.map((change) => change.id))
}

/** Notifies the user of a waiting change, unless they are looking at it or were notified recently. */
export function tellThatWaits(change: WorkItem): void {
  const { id } = change
  if (!mayNotify(id) || Date.now() - (notifiedAt.get(id) ?? 0) < AGAIN_AFTER_MS) return
  notifiedAt.set(id, Date.now())
  tellWaiting(change)
}
