import { followLines } from '../../core/change/lines-now.ts'
import { redrawPane } from '../../core/state/redraw.ts'
import { on } from '../../kit/events.ts'
import { followDiff } from '../diff/following.ts'
import { showMoreLines } from '../diff/more-lines.ts'
import { setSinceMode } from '../diff/since.ts'
import { currentFile } from '../model/selection.ts'
import { diffState } from '../model/state.ts'
import { diffLineClick } from './clicks.ts'

export function startCode(): void {
  followLines(followDiff)
  on('click', '#pane .ln[data-file]', (row, event) => diffLineClick(row, event as MouseEvent))
  on('click', '#pane [data-exp]', ({ dataset }) => {
    const [from, to] = dataset.exp!.split('|').map(Number)
    void showMoreLines(dataset.expFile!, from!, to!)
  })
  on('click', '#pane [data-showdel]', ({ dataset }) => {
    diffState.shownDeletedFiles.add(dataset.showdel!)
    redrawPane()
  })
  on('click', '#pane [data-since]', ({ dataset }) => {
    const path = currentFile()
    if (path) setSinceMode(path, dataset.since as 'since' | 'whole')
    redrawPane()
  })
}
