import type { Comment } from '../../../common/records/comments.ts'
import { lastAsked } from '../../comments/comment-rules.ts'

/** Whether comments go to an idle agent now, a moment later, or not before the reviewer writes or says so. */
export type SendStep = 'send' | 'pause' | 'held' | 'stale'

/** Worktrees, by session id, whose waiting comments don't go by themselves. */
export interface HeldSends {
  /** Whether what waits there goes only when the reviewer says so. */
  isSendHeld(id: string): boolean
  /** After a send of these comments failed: nothing goes until the reviewer has written something newer. */
  holdSends(id: string, comments: readonly Comment[]): void
  /** When the reviewer had last written as a send failed there, in milliseconds. */
  heldAt(id: string): number | undefined
  /** The reviewer said so. */
  releaseSends(id: string): void
  /** Notes how it stands with what waits there, if anything does; tells whether that is news to those who list it. */
  noteStep(id: string, step: SendStep | undefined): boolean
}

export function createHeldSends(): HeldSends {
  const failed = new Map<string, number>()
  /** Where it has waited for too long. */
  const stale = new Set<string>()
  return {
    isSendHeld: (id) => failed.has(id) || stale.has(id),
    holdSends: (id, comments) => void failed.set(id, Math.max(0, ...comments.map(lastAsked))),
    heldAt: (id) => failed.get(id),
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
