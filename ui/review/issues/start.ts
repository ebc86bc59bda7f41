import { followLines } from '../../core/change/lines-now.ts'
import { redraw } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { on } from '../../kit/events.ts'
import { currentFile, openFileAt } from '../model/selection.ts'
import { hoverState } from '../model/state.ts'
import { askToFix, dismissIssue, restoreIssue } from './actions.ts'
import { followCards, toggleCard } from './open-cards.ts'

const IN_PANE = ':is(#pane, #phead)'

export function startIssues(): void {
  followLines(followCards)
  on('click', `${IN_PANE} [data-issue]`, ({ dataset }) => selectIssue(dataset.issue!))
  on('click', `${IN_PANE} [data-fix]`, ({ dataset }) => askToFix(dataset.fix!))
  on('click', `${IN_PANE} [data-dismiss]`, ({ dataset }) => dismissIssue(dataset.dismiss!))
  on('click', `${IN_PANE} [data-restore]`, ({ dataset }) => restoreIssue(dataset.restore!))
  on('click', '#pane [data-bar]', ({ dataset }) => toggleCard(dataset.bar!))
  on('click', '#pane [data-goto]', ({ dataset }) => {
    const file = currentFile()
    if (file) openFileAt(file, Number(dataset.goto), { compose: false })
  })
}

function selectIssue(key: string): void {
  reviewState.issueSel = key
  hoverState.hoverIds = null
  redraw('pane')
  redraw('strip')
  redraw('map')
}
