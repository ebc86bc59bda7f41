import { redraw, setView } from '../../core/state/redraw.ts'
import { on } from '../../kit/events.ts'
import { archiveChanges } from '../open/bookkeeping.ts'
import { openChange } from '../open/open-change.ts'
import { drawList, showOpenRow, startList } from './list.ts'
import { drawMoreMenu, startMoreMenu } from './more-menu.ts'
import { drawReviewForm, startReviewForm } from './review-form.ts'
import { startReviews } from './reviews.ts'

/** The list of changes, and the buttons below it. */
export function startChanges(): void {
  setView('list', drawChanges)
  on('click', '#sessions [data-s]', ({ dataset }) => openChange(dataset.s!))
  on('click', '#sessions [data-archive]', ({ dataset }) => archiveChanges([dataset.archive!]))
  startList()
  startReviews()
  startReviewForm()
  startMoreMenu()
}

function drawChanges(): void {
  drawList()
  drawReviewForm()
  drawMoreMenu()
  redraw('header')
  redraw('project')
  redraw('sidebar')
  showOpenRow()
}
