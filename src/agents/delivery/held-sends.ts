import type { Comment } from '../../../common/records/comments.ts'
import { lastAsked } from '../../comments/comment-rules.ts'

/**
 * The next step for waiting comments: send them, wait for the user to pause, or hold them after a failure or a long wait.
 */
export type SendStep = 'send' | 'pause' | 'held' | 'stale'

/** Tracks the changes whose comments are held: not sent automatically. All ids are change ids. */
export interface HeldSends {
  isSendHeld(id: string): boolean
  /** Holds comments after a failed send, until the user writes a newer one. `why` is a sentence for the user. */
  holdSends(id: string, comments: readonly Comment[], why?: string): void
  /** Returns why the comments are held, if known. */
  sendFailure(id: string): string | undefined
  /** Time of the newest comment in the failed send, in milliseconds. */
  heldAt(id: string): number | undefined
  releaseSends(id: string): void
  /** Records the latest step. Returns whether `isSendHeld` may have changed. */
  noteStep(id: string, step: SendStep | undefined): boolean
}

export function createHeldSends(): HeldSends {
  const failed = new Map<string, { at: number; why?: string }>()
  /** Changes whose comments have waited too long. */
  const stale = new Set<string>()
  return {
    isSendHeld: (id) => failed.has(id) || stale.has(id),
    holdSends: (id, comments, why) => void failed.set(id, { at: Math.max(0, ...comments.map(lastAsked)), why }),
    sendFailure: (id) => failed.get(id)?.why,
    heldAt: (id) => failed.get(id)?.at,
    releaseSends(id) {
      failed.delete(id)
      stale.delete(id)
    },
    noteStep(id, step) {
      const goesOn = step !== undefined && step !== 'held' && failed.delete(id)
      const isStale = step === 'stale'
      if (isStale === stale.has(id)) return goesOn
      if (isStale) stale.add(id)
      else stale.delete(id)
      return true
    },
  }
}
