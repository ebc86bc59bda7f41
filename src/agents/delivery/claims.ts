import type { Comment, Delivery } from '../../../common/records/comments.ts'
import { messageOf } from '../../base/message-of.ts'
import { type Portion, waitingFor } from '../../comments/claim-rules.ts'
import { readComments, whenWritten } from '../../comments/comment-file.ts'
import * as store from '../../comments/comments.ts'
import { worktreeState } from '../../comments/worktree-snapshots.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import type { RunLog } from '../runs/agent-run.ts'
import { type AgentsHost, tellComments } from '../runs/agents-host.ts'
import type { Ending, WorktreeRuns } from '../runs/worktree-runs.ts'

/** How many comments were claimed, or why none were, in a sentence for the person. */
export type Sent = { count: number } | { error: string }

const BUSY = 'An agent is already running for this worktree.'

/** What waits in a worktree for somebody. */
export interface Parcel {
  session: WorktreeSession
  /** A conversation's key, or the address of a new one. */
  recipient: { key: string; name: string }
  via: Delivery['via']
  portion: Portion
}

/** Claims comments for agents, and has them wait again when they didn't get there. */
export interface Claims {
  /** Claims a parcel; nothing when it is empty. */
  claim(parcel: Parcel): Promise<readonly Comment[] | undefined>
  /** Claims a parcel and has it carried to the recipient; answers as soon as it is claimed. Never rejects. */
  claimAndCarry(
    parcel: Parcel,
    log: RunLog,
    carry: (claimed: readonly Comment[]) => Promise<Ending>,
  ): Promise<Sent | undefined>
  /**
   * Has comments wait again that never reached anybody. On a full disk that can't be noted at once: then it is tried again and
   * again, for they would be lost otherwise.
   */
  unclaim(worktree: string, claimed: readonly Comment[]): Promise<void>
  /**
   * After a run that died or was stopped: has the unanswered comments wait again that its conversations got since `claimed`
   * was handed over, and gives them. Those that the run's own hooks fetched meanwhile are lost with it, too, in whichever
   * worktree they are.
   */
  unclaimRun(claimed: readonly Comment[], keys: readonly string[]): Promise<Comment[]>
  /** Tries again what `unclaim` couldn't note. */
  retryUnclaiming(): void
}

export function createClaims(host: AgentsHost, runs: WorktreeRuns): Claims {
  const { ws } = host
  /** What should wait again, but couldn't be made to yet. */
  const unnoted = new Set<{ worktree: string; claimed: readonly Comment[] }>()

  async function claim(parcel: Parcel): Promise<readonly Comment[] | undefined> {
    const { session, recipient, via, portion } = parcel
    if (isEmpty(parcel)) return undefined
    // Without it the answers just don't tell which files they changed.
    const baseline = await worktreeState(session.path, session.base).catch(() => undefined)
    await whenWritten(session.path)
    const claimed = store.claim(session.path, recipient, via, { baseline, ...portion })
    return claimed.length > 0 ? claimed : undefined
  }

  async function unclaim(worktree: string, claimed: readonly Comment[]): Promise<void> {
    try {
      await whenWritten(worktree)
      store.unclaim(worktree, claimed)
    } catch (error) {
      unnoted.add({ worktree, claimed })
      ws.emit('log', `couldn't note yet that comments in ${worktree} wait again: ${messageOf(error)}`)
    }
  }

  return {
    claim,
    async claimAndCarry(parcel, log, carry) {
      const { session } = parcel
      if (runs.isOccupied(session.id)) return { error: BUSY }
      if (isEmpty(parcel)) return undefined
      try {
        const claimed = await runs.occupy(session, log, () => claim(parcel), carry)
        if (!claimed) return undefined
        tellComments(host, session.id)
        return { count: claimed.length }
      } catch (error) {
        return { error: messageOf(error) }
      }
    },
    unclaim,
    async unclaimRun(claimed, keys) {
      // No hook tells of such an end, and nothing would ever be sent to an agent that seems to be at work.
      for (const key of keys) ws.setIdle(key)
      const since = claimed[0]?.delivered?.at ?? ''
      const all: Comment[] = []
      for (const { path } of ws.sessions.values()) {
        const given = readComments(path).filter(
          ({ delivered }) => delivered && keys.includes(delivered.to) && delivered.at >= since,
        )
        if (given.length === 0) continue
        await unclaim(path, given)
        all.push(...given)
      }
      return all
    },
    retryUnclaiming() {
      for (const entry of unnoted) {
        try {
          store.unclaim(entry.worktree, entry.claimed)
          unnoted.delete(entry)
        } catch {
          // The disk is still full.
        }
      }
    },
  }
}

const isEmpty = ({ session, recipient, portion }: Parcel) =>
  waitingFor(readComments(session.path), recipient.key, portion).length === 0
