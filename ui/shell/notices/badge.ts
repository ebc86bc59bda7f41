import { visibleChanges } from '../../core/changes.ts'
import { fill } from '../../core/ports.ts'
import { desktop, listFlags, prefsState } from '../../core/state.ts'
import { notificationsOn } from '../open/old-and-new.ts'
import { watchAnswers } from './answers.ts'
import { watchFirstAnalyses } from './first-analyses.ts'
import { notify } from './notify.ts'
import { watchWaiting } from './waiting-changes.ts'

export function startNotices(): void {
  fill('shell', { notify, notificationsOn })
}

/** Shows on the dock how many changes need the person, and tells what is new. Call it after each drawing of the list. */
export function updateBadge(count: number): void {
  const shown = prefsState.prefs.badge ? count : 0
  if (shown !== listFlags.lastBadge) {
    listFlags.lastBadge = shown
    desktop?.setBadge(shown)
  }
  const changes = visibleChanges()
  watchFirstAnalyses(changes)
  watchWaiting(changes)
  watchAnswers(changes)
}
