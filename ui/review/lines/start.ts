import { fill, ports } from '../../core/ports.ts'
import { reviewState } from '../../core/review-state.ts'
import { on } from '../../kit/events.ts'
import { selectionChipHtml } from './chip.ts'
import { startDragging } from './drag.ts'
import { clearLineSelection, composeOnSelection, extendSelection, selectCursorLine, selectLines } from './selection.ts'
import { addWhyToWalk, narrateStep, removeUserStep } from './walk-edits.ts'
import { closeWhyCard, explainSelectedLines, lastWhyCard, retryWhy, whyCardOf, whyCardsHtml } from './why.ts'

/** Puts selected lines, their explanations and the reviewer's own steps of a walkthrough in place. */
export function startLines(): void {
  startDragging()
  on('click', '#pane [data-selwhy]', () => explainSelectedLines())
  on('click', '#pane [data-selask]', () => composeOnSelection())
  on('click', '#pane [data-whyclose]', ({ dataset }) => closeWhyCard(dataset.whyclose!))
  on('click', '#pane [data-whyretry]', ({ dataset }) => retryWhy(dataset.whyretry!))
  on('click', '#pane [data-whyask]', ({ dataset }) => composeOnSelection(whyCardOf(dataset.whyask!)))
  on('click', '#pane [data-whyadd]', ({ dataset }) => void addWhyToWalk(dataset.whyadd!))
  on('click', '#tourExplainAreas', () => void narrateStep())
  on('click', '#tourRemove', () => void removeUserStep())
  fill('review', {
    selectCursorLine,
    extendSelection,
    explainSelectedLines: () => explainSelectedLines(),
    composeOnSelection,
    selectLines,
    clearLineSelection,
    selectionChipHtml,
    whyCardsHtml,
  })
  Object.assign(ports.review.closing, {
    why: { isOpen: () => lastWhyCard() !== undefined, close: () => closeWhyCard(lastWhyCard()!) },
    lines: { isOpen: () => reviewState.lineSel !== null, close: clearLineSelection },
  })
}
