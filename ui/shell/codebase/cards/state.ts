import type { TableSort } from './table-order.ts'

/** How the person has set up the Codebase page. It lasts as long as the page, over all projects. */
export const overview = {
  /** Unfolded rows: "rules:" and a file, "conv:" and a convention's id. */
  openRows: new Set<string>(),
  /** Keys of the cards that show all their rows. */
  shownAll: new Set<string>(),
  tableSort: { key: 'writers', dir: -1 } as TableSort,
  /** The find box is open. */
  finding: false,
  /** Its text. */
  codebaseQuery: '',
  /** The place of the card that the keyboard is at; -1 before it was used. */
  cardCursor: -1,
  /** The suggested profile is shown as it would be saved. */
  profileShown: false,
  /** It is being saved. */
  adopting: false,
}
