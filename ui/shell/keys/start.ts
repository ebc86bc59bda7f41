/** The shortcuts, and the sheet that lists them. */
export function startKeys(): void {}

/** Opens or closes the sheet that lists the shortcuts. */
export function toggleKeySheet(): void {}
