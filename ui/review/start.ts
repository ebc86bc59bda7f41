import { startCode } from './code/start.ts'
import { startDetail } from './detail/start.ts'
import { startEmbeds } from './embeds/start.ts'
import { type HigherLayers, higherLayers } from './higher-layers.ts'
import { startIssues } from './issues/start.ts'
import { startLines } from './lines/start.ts'
import { startMap } from './map/start.ts'
import { startPane } from './pane/start.ts'
import { startTalk } from './talk/start.ts'

/** Starts the map, the pane and the diff, without drawing anything yet. */
export function startReview(rooms: HigherLayers): void {
  Object.assign(higherLayers, rooms)
  startMap()
  startCode()
  startPane()
  startEmbeds()
  startDetail()
  startLines()
  startIssues()
  startTalk()
}
