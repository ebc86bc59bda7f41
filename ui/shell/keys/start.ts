/** The shortcuts, and the sheet that lists them. */
export function startKeys(): void {}
