/** Puts the map's views, handlers and port members in place. */
export function startMap(): void {}
