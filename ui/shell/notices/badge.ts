import { visibleChanges } from '../../core/changes.ts'
import { fill } from '../../core/ports.ts'
import { setView } from '../../core/redraw.ts'
import { desktop, listFlags, prefsState } from '../../core/state.ts'
import { onListChange } from '../open/bookkeeping.ts'
import { notificationsOn } from '../open/old-and-new.ts'
import { needsYou } from '../open/waiting.ts'
import { watchAnswers } from './answers.ts'
import { watchFirstAnalyses } from './first-analyses.ts'
import { notify } from './notify.ts'
import { watchWaiting } from './waiting-changes.ts'

export function startNotices(): void {
  fill('shell', { notify, notificationsOn })
  setView('badge', drawBadge)
  onListChange(() => {
    const changes = visibleChanges()
    watchFirstAnalyses(changes)
    watchWaiting(changes)
    watchAnswers(changes)
  })
}

/** Shows on the dock how many changes need the person. */
function drawBadge(): void {
  const count = prefsState.prefs.badge ? visibleChanges().filter(needsYou).length : 0
  if (count === listFlags.lastBadge) return
  listFlags.lastBadge = count
  desktop?.setBadge(count)
}
