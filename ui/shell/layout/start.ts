/** The sizes of the page's regions, and the gutters that set them. */
export function startLayout(): void {}
