import type { WorktreeSession } from '../session/worktree-session.ts'

/** Whose analyses can't wait. */
export interface Wanted {
  /** The changes being looked at. */
  onScreen: ReadonlySet<string>
  /** Work that somebody waits for. */
  urgent: ReadonlySet<string>
  /** Work whose agent has just finished a step. */
  stepDone: ReadonlySet<string>
}

type Queued = Pick<WorktreeSession, 'id' | 'version'>

/** The change to analyse next, from those that may start now in the order in which they were queued. */
export function pickNext<T extends Queued>(ready: readonly T[], { onScreen, urgent, stepDone }: Wanted): T | undefined {
  const seen = ready.filter(({ id }) => onScreen.has(id))
  return (
    ready.find(({ id }) => urgent.has(id)) ??
    ready.find(({ id }) => stepDone.has(id)) ??
    seen.find(({ version }) => version === 0) ??
    ready.find(({ version }) => version === 0) ??
    seen[0] ??
    ready[0]
  )
}

/** What a busy machine puts off: analyses of changes that have one already, and that nobody waits for. */
export function deferred<T extends Queued>(ready: readonly T[], { onScreen, urgent, stepDone }: Wanted): T[] {
  return ready.filter(({ id, version }) => version > 0 && !onScreen.has(id) && !urgent.has(id) && !stepDone.has(id))
}

const LONGEST_WAIT_MS = 180_000

/**
 * Whether a change needn't wait any more. A wait that is longer than the longest comes from a clock that was set back, and is
 * over.
 */
export const isOver = (notBefore = 0, now = Date.now()): boolean =>
  notBefore <= now || notBefore > now + LONGEST_WAIT_MS

/** How long a change waits after an analysis that took `ms`, so that a large one neither crowds out nor heats up. */
export function nextWait(ms: number, change: { onScreen: boolean; stepDone: boolean }): number {
  if (change.stepDone) return 0
  // Several quick saves are analysed together.
  if (change.onScreen) return 2000
  return ms > 3000 ? LONGEST_WAIT_MS : Math.min(60_000, 3 * ms)
}
