/** Draws the open change's map. */
export function renderMap(): void {}
