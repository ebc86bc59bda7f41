import { startCode } from './code/start.ts'
import { startDetail } from './detail/start.ts'
import { startEmbeds } from './embeds/start.ts'
import { startIssues } from './issues/start.ts'
import { startLines } from './lines/start.ts'
import { startMap } from './map/start.ts'
import { startPane } from './pane/start.ts'
import { startTalk } from './talk/start.ts'
import { type Upstairs, upstairs } from './upstairs.ts'

/** Starts the map, the pane and the diff, without drawing anything yet. */
export function startReview(rooms: Upstairs): void {
  Object.assign(upstairs, rooms)
  startMap()
  startCode()
  startPane()
  startEmbeds()
  startDetail()
  startLines()
  startIssues()
  startTalk()
}
