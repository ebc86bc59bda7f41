/** The sizes of the page's regions, and the gutters that set them. */
export function startLayout(): void {}

/** Shows or hides the sidebar; in a narrow window it slides over the page. */
export function toggleSidebar(): void {}

/** Shows or hides the pane beside the map. */
export function togglePanel(): void {}
