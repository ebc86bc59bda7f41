import { startDetail } from './detail/start.ts'
import { startDiff } from './diff/start.ts'
import { startEmbeds } from './embeds/start.ts'
import { startIssues } from './issues/start.ts'
import { startLines } from './lines/start.ts'
import { startMap } from './map/start.ts'
import { fillPort } from './model/port.ts'
import { startPane } from './pane/start.ts'
import { startTalk } from './talk/start.ts'

/** Puts map, pane and diff in place. Draws nothing. */
export function startReview(): void {
  fillPort()
  startMap()
  startDiff()
  startPane()
  startEmbeds()
  startDetail()
  startLines()
  startIssues()
  startTalk()
}
