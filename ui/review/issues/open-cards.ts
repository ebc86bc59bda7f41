import type { Moves } from '../../core/change/lines-now.ts'
import { redrawPane } from '../../core/state/redraw.ts'
import { toggle } from '../../kit/toggle.ts'
import { cursorRow } from '../model/scroll.ts'
import { issuesState } from '../model/state.ts'

/** Names the card of an issue under a line; with line 0 above all lines. */
export const cardKey = (issue: string, file: string, line: number) => `${file}:${line} ${issue}`

/** Keeps open cards open at their lines. */
export function followCards({ follow }: Moves): void {
  const keys = [...issuesState.openIssueCards].map((key) => {
    const [, file, line, issue] = /^(.+?):(\d+) (.*)$/s.exec(key)!
    return cardKey(issue!, file!, Number(line) && follow(file!, Number(line)))
  })
  issuesState.openIssueCards = new Set(keys)
}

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
