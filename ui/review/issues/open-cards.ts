import { redrawPane } from '../../core/state/redraw.ts'
import { toggle } from '../../kit/toggle.ts'
import { cursorRow } from '../model/scroll.ts'
import { issuesState } from '../model/state.ts'

/** Unfolds or folds an issue under its line. */
export function toggleCard(key: string): void {
  const { openIssueCards } = issuesState
  toggle(openIssueCards, key)
  redrawPane()
}

/** The open cards on screen. To look for them in a large diff takes long. */
export function openCards(): HTMLElement[] {
  return issuesState.openIssueCards.size > 0 ? [...document.querySelectorAll<HTMLElement>('#pane [data-card]')] : []
}

/** Closes the card under the cursor's line, else the first. */
export function closeCard(): void {
  const cards = openCards()
  const row = cursorRow()?.dataset.ck
  const card = cards.find((each) => `l:${each.closest<HTMLElement>('.below')?.dataset.under}` === row) ?? cards[0]
  if (card) toggleCard(card.dataset.card!)
}
