/** Where the engine listens unless it is told otherwise. */
export const DEFAULT_PORT = 4317
