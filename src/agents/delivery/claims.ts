import type { Comment, Delivery } from '../../../common/records/comments.ts'
import { messageOf } from '../../base/message-of.ts'
import { type ClaimFilter, waitingFor } from '../../comments/claim-rules.ts'
import { readComments, whenWritten } from '../../comments/comment-file.ts'
import * as store from '../../comments/comments.ts'
import { worktreeState } from '../../comments/worktree-snapshots.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import type { RunLog } from '../runs/agent-run.ts'
import { type AgentsHost, notifyComments } from '../runs/agents-host.ts'
import type { RunOutcome, WorktreeRuns } from '../runs/worktree-runs.ts'
import { worksForUser } from '../transcripts/open-programs.ts'

/** The number of claimed comments, or the error to show. */
export type SendResult = { count: number } | { error: string }

const BUSY = 'An agent is already running for this worktree.'

/** Which comments to claim, and for whom. */
export interface ClaimRequest {
  change: WorktreeSession
  /** `key` is the key of a conversation, or `new:claude` for one that is yet to start. */
  recipient: { key: string; name: string }
  via: Delivery['via']
  filter: ClaimFilter
}

/** Claims comments for agents, and releases them if the delivery fails. */
export interface Claims {
  /** Returns undefined if no comments match. */
  claim(request: ClaimRequest): Promise<readonly Comment[] | undefined>
  /** Claims comments and calls `deliver` with them. Resolves as soon as they are claimed; never rejects. */
  claimAndSend(
    request: ClaimRequest,
    log: RunLog,
    deliver: (claimed: readonly Comment[]) => Promise<RunOutcome>,
  ): Promise<SendResult | undefined>
  /** Releases undelivered comments, so that they are sent again. If the file can't be written, `retryUnclaiming` retries. */
  unclaim(worktree: string, claimed: readonly Comment[]): Promise<void>
  /** Call this for comments that the user's own terminal has claimed while the engine may run the same conversation. */
  noteInTerminal(claimed: readonly Comment[]): void
  /**
   * Releases all comments that a failed run left unanswered, and returns them. Besides `claimed`, these are the comments
   * that the run's own hooks have claimed since, in any worktree.
   */
  unclaimRun(claimed: readonly Comment[], keys: readonly string[]): Promise<Comment[]>
  retryUnclaiming(): void
}

export function createClaims(host: AgentsHost, runs: WorktreeRuns): Claims {
  const { tracker } = host
  /** Releases that couldn't be written, for example because the disk was full. */
  const failedUnclaims = new Set<{ worktree: string; claimed: readonly Comment[] }>()
  /** The results of `claimOf` for the comments given to `noteInTerminal`. */
  const inTerminal = new Set<string>()

  async function claim(request: ClaimRequest): Promise<readonly Comment[] | undefined> {
    const { change, recipient, via, filter } = request
    if (isEmpty(request)) return undefined
    // The baseline is optional: without it, answers don't list the files they changed.
    const baseline = await worktreeState(change.path, change.base).catch(() => undefined)
    await whenWritten(change.path)
    const claimed = store.claim(change.path, recipient, via, { baseline, ...filter })
    return claimed.length > 0 ? claimed : undefined
  }

  async function unclaim(worktree: string, claimed: readonly Comment[]): Promise<void> {
    try {
      await whenWritten(worktree)
      store.unclaim(worktree, claimed)
    } catch (error) {
      failedUnclaims.add({ worktree, claimed })
      tracker.emit('log', `couldn't note yet that comments in ${worktree} wait again: ${messageOf(error)}`)
    }
  }

  return {
    claim,
    async claimAndSend(request, log, deliver) {
      const { change } = request
      if (runs.isBusy(change.id)) return { error: BUSY }
      if (isEmpty(request)) return undefined
      try {
        const claimed = await runs.runExclusively(change, log, () => claim(request), deliver)
        if (!claimed) return undefined
        notifyComments(host, change.id)
        return { count: claimed.length }
      } catch (error) {
        return { error: messageOf(error) }
      }
    },
    unclaim,
    noteInTerminal(claimed) {
      for (const comment of claimed) inTerminal.add(claimOf(comment))
    },
    async unclaimRun(claimed, keys) {
      // A killed run fires no hook, and agents marked as working are never sent anything.
      for (const key of keys) {
        const agent = tracker.agents.find(key)
        if (agent && !worksForUser(agent)) tracker.agents.setIdle(key)
      }
      const since = claimed[0]?.delivered?.at ?? ''
      const all: Comment[] = []
      for (const { path } of tracker.changes.values()) {
        const given = readComments(path).filter((comment) => {
          const { to = '', at = '' } = comment.delivered ?? {}
          return keys.includes(to) && at >= since && !inTerminal.has(claimOf(comment))
        })
        if (given.length === 0) continue
        await unclaim(path, given)
        all.push(...given)
      }
      return all
    },
    retryUnclaiming() {
      for (const entry of failedUnclaims) {
        try {
          store.unclaim(entry.worktree, entry.claimed)
          failedUnclaims.delete(entry)
        } catch {
          // Still not writable. Try again next time.
        }
      }
    },
  }
}

const isEmpty = ({ change, recipient, filter }: ClaimRequest) =>
  waitingFor(readComments(change.path), recipient.key, filter).length === 0

/** Identifies a claim, since a comment may be claimed several times. */
const claimOf = ({ id, delivered }: Comment) => `${id} ${delivered?.at}`
