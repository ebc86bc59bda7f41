import type { Moves } from '../../core/change/lines-now.ts'
import { redrawPane } from '../../core/state/redraw.ts'
import { toggle } from '../../kit/toggle.ts'
import { cursorRow } from '../model/scroll.ts'
import { issuesState } from '../model/state.ts'

/** Identifies the card of an issue below a line. Line 0 is above all lines. */
export const cardKey = (issue: string, file: string, line: number) => `${file}:${line} ${issue}`

/** Keeps cards open when their lines move. */
export function followCards({ follow }: Moves): void {
  const keys = [...issuesState.openIssueCards].map((key) => {
    const [, file, line, issue] = /^(.+?):(\d+) (.*)$/s.exec(key)!
    return cardKey(issue!, file!, Number(line) && follow(file!, Number(line)))
  })
  issuesState.openIssueCards = new Set(keys)
}

export function toggleCard(key: string): void {
  const { openIssueCards } = issuesState
  toggle(openIssueCards, key)
  redrawPane()
}

/** Returns the open cards on screen. Searches the page only if there are any, because that is slow in a large diff. */
export function openCards(): HTMLElement[] {
  return issuesState.openIssueCards.size > 0 ? [...document.querySelectorAll<HTMLElement>('#pane [data-card]')] : []
}

/** Closes the card below the cursor's line, or else the first one. */
export function closeCard(): void {
  const cards = openCards()
  const row = cursorRow()?.dataset.ck
  const card = cards.find((each) => `l:${each.closest<HTMLElement>('.below')?.dataset.under}` === row) ?? cards[0]
  if (card) toggleCard(card.dataset.card!)
}
