import { visibleChanges } from '../../core/change/changes.ts'
import { setView } from '../../core/state/redraw.ts'
import { desktop, listFlags, prefsState } from '../../core/state/state.ts'
import { onListChange } from '../open/bookkeeping.ts'
import { needsYou } from '../open/waiting.ts'
import { watchAnswers } from './answers.ts'
import { watchFirstAnalyses } from './first-analyses.ts'
import { watchWaiting } from './waiting-changes.ts'

export function startNotices(): void {
  setView('badge', drawBadge)
  onListChange(() => {
    const changes = visibleChanges()
    watchFirstAnalyses(changes)
    watchWaiting(changes)
    watchAnswers(changes)
  })
}

/** Shows on the dock how many changes need the user. */
function drawBadge(): void {
  const count = prefsState.prefs.badge ? visibleChanges().filter(needsYou).length : 0
  if (count === listFlags.lastBadge) return
  listFlags.lastBadge = count
  desktop?.setBadge(count)
}
