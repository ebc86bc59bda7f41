/** Puts the diff's handlers and port members in place. */
export function startDiff(): void {}
