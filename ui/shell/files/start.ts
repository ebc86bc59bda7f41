/** The Files tree, and how it shares the sidebar with the changes. */
export function startFiles(): void {}
