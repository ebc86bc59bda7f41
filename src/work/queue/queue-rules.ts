import type { WorktreeSession } from '../change/worktree-session.ts'

/** Ids of the changes to analyze first. */
export interface Priorities {
  /** Changes that pages show. */
  onScreen: ReadonlySet<string>
  /** Changes that a caller is waiting for. */
  urgent: ReadonlySet<string>
  /** Changes whose agent has just finished a turn. */
  stepDone: ReadonlySet<string>
}

type Queued = Pick<WorktreeSession, 'id' | 'version'>

/** Picks the next change to analyze. `ready` is in queue order. */
export function pickNext<T extends Queued>(
  ready: readonly T[],
  { onScreen, urgent, stepDone }: Priorities,
): T | undefined {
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

/** Returns the changes that can wait while the machine is busy: those with an earlier analysis that no page shows. */
export function deferrable<T extends Queued>(ready: readonly T[], { onScreen, urgent, stepDone }: Priorities): T[] {
  return ready.filter(({ id, version }) => version > 0 && !onScreen.has(id) && !urgent.has(id) && !stepDone.has(id))
}

const LONGEST_WAIT_MS = 180_000

/** Whether a cooldown has ended. One that is longer than the maximum means that the clock was set back. */
export const isWaitOver = (notBefore = 0, now = Date.now()): boolean =>
  notBefore <= now || notBefore > now + LONGEST_WAIT_MS

/**
 * Returns the cooldown after an analysis that took `ms`. Slow analyses get a longer one, to keep the machine cool and the
 * queue moving.
 */
export function cooldown(ms: number, change: { onScreen: boolean; stepDone: boolean }): number {
  if (change.stepDone) return 0
  // Long enough to analyze several quick saves together.
  if (change.onScreen) return 2000
  return ms > 3000 ? LONGEST_WAIT_MS : Math.min(60_000, 3 * ms)
}
