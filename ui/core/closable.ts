/** Something that Escape closes, in the page's own order. */
export interface Closable {
  isOpen(): boolean
  close(): void
}

/** Stands for what a room doesn't have yet. */
const NEVER_OPEN: Closable = { isOpen: () => false, close() {} }

export function neverOpen<Step extends string>(...steps: Step[]): Record<Step, Closable> {
  return Object.fromEntries(steps.map((step) => [step, NEVER_OPEN])) as Record<Step, Closable>
}
