import type { WorkItem } from '../../../common/records/work.ts'
import { mayNotify } from '../../core/notices.ts'
import { notificationsOn } from '../open/old-and-new.ts'
import { reviewAsked, waitingForYou } from '../open/waiting.ts'
import { tellOfChanges } from './notify.ts'
import { waitingNotice } from './texts.ts'

const AGAIN_AFTER_MS = 120_000

const everWaiting = new Set<string>()
let waitingBefore = new Set<string>()
/** When each change was last told of, by its id. */
const notifiedAt = new Map<string, number>()

const tellWaiting = tellOfChanges(waitingNotice)

/** Tells when a change begins to wait for the person again. Its first time on this page is only noted. */
export function watchWaiting(changes: readonly WorkItem[]): void {
  const waiting = changes.filter(waitingForYou)
  const on = notificationsOn()
  for (const change of waiting) {
    const { id } = change
    const known = everWaiting.has(id)
    everWaiting.add(id)
    if (!known || !on || waitingBefore.has(id)) continue
    // New answers are told by themselves.
    if (change.openAsks === 0 && !reviewAsked(change)) continue
    tellThatWaits(change)
  }
  waitingBefore = new Set(waiting.map((change) => change.id))
}

/** Tells that a change waits for the person, unless they see it or were told a moment ago. */
export function tellThatWaits(change: WorkItem): void {
  const { id } = change
  if (!mayNotify(id) || Date.now() - (notifiedAt.get(id) ?? 0) < AGAIN_AFTER_MS) return
  notifiedAt.set(id, Date.now())
  tellWaiting(change)
}
