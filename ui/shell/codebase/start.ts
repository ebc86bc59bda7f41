/** The Codebase page. */
export function startCodebase(): void {}
