import { fill, ports } from '../../core/ports.ts'
import { keepScroll, redraw } from '../../core/redraw.ts'
import { reviewState } from '../../core/review-state.ts'
import { on } from '../../kit/events.ts'
import { cursorRow } from '../model/scroll.ts'
import { codeFileOf, openFileAt, selectedNode } from '../model/selection.ts'
import { hoverState, issuesState } from '../model/state.ts'
import { askToFix, dismissIssue, restoreIssue } from './actions.ts'
import { fixButtonHtml, issueCardHtml, issueRowHtml } from './card.ts'
import { collectIssues, fileIssues, issueByKey, issueCounts, issuesByLine, nodeIssues } from './collect.ts'
import { issueTitle } from './words.ts'

const IN_PANE = ':is(#pane, #phead)'

/** Puts issues in place. */
export function startIssues(): void {
  fill('review', {
    collectIssues,
    fileIssues,
    nodeIssues,
    issuesByLine,
    issueByKey,
    issueCounts,
    issueTitle,
    issueRowHtml,
    issueCardHtml,
    fixButtonHtml,
  })
  ports.review.closing.issueCard = { isOpen: () => openCards().length > 0, close: closeCard }
  on('click', `${IN_PANE} [data-issue]`, ({ dataset }) => selectIssue(dataset.issue!))
  on('click', `${IN_PANE} [data-fix]`, ({ dataset }) => askToFix(dataset.fix!))
  on('click', `${IN_PANE} [data-dismiss]`, ({ dataset }) => dismissIssue(dataset.dismiss!))
  on('click', `${IN_PANE} [data-restore]`, ({ dataset }) => restoreIssue(dataset.restore!))
  on('click', '#pane [data-bar]', ({ dataset }) => toggleCard(dataset.bar!))
  on('click', '#pane [data-goto]', ({ dataset }) => {
    const node = selectedNode()
    const file = node && codeFileOf(node)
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

function toggleCard(key: string): void {
  const { openIssueCards } = issuesState
  if (!openIssueCards.delete(key)) openIssueCards.add(key)
  keepScroll(() => redraw('pane'))
}

/** The open cards on screen. To look for them in a large diff takes long. */
function openCards(): HTMLElement[] {
  return issuesState.openIssueCards.size > 0 ? [...document.querySelectorAll<HTMLElement>('#pane [data-card]')] : []
}

/** Closes the card under the cursor's line, else the first. */
function closeCard(): void {
  const cards = openCards()
  const row = cursorRow()?.dataset.ck
  const card = cards.find((each) => `l:${each.closest<HTMLElement>('.below')?.dataset.under}` === row) ?? cards[0]
  if (card) toggleCard(card.dataset.card!)
}
