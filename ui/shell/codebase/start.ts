/** The Codebase page. */
export function startCodebase(): void {}

/** Opens the find box of the Codebase page. */
export function openCodebaseFind(): void {}

/** Moves the focus to the next (1) or previous (-1) card. */
export function stepCard(_step: 1 | -1): void {}

/** Shows all rows of the card that was focused last. */
export function showWholeCard(): void {}
