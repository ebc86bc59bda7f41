import { followLines } from '../../core/change/lines-now.ts'
import { on } from '../../kit/events.ts'
import { followSelected } from '../model/selection.ts'
import { startDragging } from './drag.ts'
import { composeOnSelection, followSelection } from './selection.ts'
import { closeWhyCard, explainSelectedLines, followWhyCards, retryWhy, whyCardOf } from './why.ts'

export function startLines(): void {
  startDragging()
  followLines(followSelected)
  followLines(followSelection)
  followLines(followWhyCards)
  on('click', '#pane [data-selwhy]', () => explainSelectedLines())
  on('click', '#pane [data-selask]', () => composeOnSelection())
  on('click', '#pane [data-whyclose]', ({ dataset }) => closeWhyCard(dataset.whyclose!))
  on('click', '#pane [data-whyretry]', ({ dataset }) => retryWhy(dataset.whyretry!))
  on('click', '#pane [data-whyask]', ({ dataset }) => composeOnSelection(whyCardOf(dataset.whyask!)))
}
