/** The command palette. */
export function startPalette(): void {}
