import type { TableSort } from './table-order.ts'

/** The state of the Codebase page. All projects share it, and a reload resets it. */
export const overview = {
  /** Expanded rows: "rules:" with a file, or "conv:" with a convention's id. */
  openRows: new Set<string>(),
  /** Keys of the cards that show all their rows. */
  shownAll: new Set<string>(),
  tableSort: { key: 'writers', dir: -1 } as TableSort,
  /** Whether the find box is open. */
  finding: false,
  codebaseQuery: '',
  /** The index of the card that the keyboard has selected, or -1. */
  cardCursor: -1,
  profileShown: false,
  /** Whether the suggested profile is being saved. */
  adopting: false,
}
