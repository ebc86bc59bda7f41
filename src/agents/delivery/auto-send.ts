import type { AgentSession } from '../../../common/records/agents.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { type ClaimFilter, waitingComments, waitingFor } from '../../comments/claim-rules.ts'
import { isBeingWritten, readComments } from '../../comments/comment-file.ts'
import { lastAsked } from '../../comments/comment-rules.ts'
import { readdress } from '../../comments/comments.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import type { AgentsHost } from '../runs/agents-host.ts'
import { changeLabel, type WorktreeRuns } from '../runs/worktree-runs.ts'
import type { AgentActivity } from './activity.ts'
import type { Claims } from './claims.ts'
import type { HeldSends, SendStep } from './held-sends.ts'
import type { Recipients } from './recipients.ts'
import type { Recovery } from './recovery.ts'
import type { Wake } from './wake.ts'

interface Recipient extends Pick<ClaimFilter, 'candidates' | 'since'> {
  target: AgentSession
}

/** Sends waiting comments to idle agents automatically. */
export interface AutoSend {
  autoSend(): void
  /** Schedules a check for when the user stops writing. */
  sendSoon(): void
}

/** Wait this long after the last comment, so that comments written together are sent together. */
const PAUSE_MS = 300
const SOON_MS = PAUSE_MS + 20
/** Older comments are only sent on request. */
const STALE_MS = 30 * 60_000
/** How often to search a worktree for stored conversations. */
const SEARCH_MS = 10_000
/** A stored conversation written to within this time counts as active, unless its transcript says that it ended. */
const RECENT_MS = 2 * 60_000

interface AutoSendNeeds {
  host: AgentsHost
  runs: Pick<WorktreeRuns, 'isBusy'>
  claims: Pick<Claims, 'retryUnclaiming'>
  recipients: Recipients
  held: HeldSends
  activity: AgentActivity
  recovery: Recovery
  wake: Wake
}

export function createAutoSend(needs: AutoSendNeeds): AutoSend {
  const { host, runs, claims, recipients: targets, held, activity, recovery, wake } = needs
  const { tracker, persist } = host
  /** Time of the last search for stored conversations, by change id. */
  const searchedAt = new Map<string, number>()

  function autoSend(): void {
    claims.retryUnclaiming()
    activity.correctStates()
    for (const change of tracker.changes.values()) {
      const isEmpty = !held.isSendHeld(change.id) && readComments(change.path).length === 0
      // Skip locked files instead of blocking; the next check is a second away.
      if (!change.active || isEmpty || isBeingWritten(change.path)) continue
      try {
        recovery.recover(change)
        if (!runs.isBusy(change.id)) readdressBegun(change)
        targets.readdressGone(change)
        if (held.noteStep(change.id, sendDue(change))) tracker.emit('sessions')
      } catch (error) {
        tracker.emit('log', `couldn't send what waits on ${changeLabel(change)}: ${error}`)
      }
    }
  }

  /** Releases comments addressed to a new conversation (`new:claude`) that has since started and ended. */
  function readdressBegun({ id, path }: WorktreeSession): void {
    const begun = tracker.agents.in(id).map(({ kind }) => `new:${kind}`)
    readdress(path, (address) => begun.includes(address))
  }

  /** Sends the waiting comments that are due. Returns what was decided, or undefined if no agent can receive them. */
  function sendDue(change: WorktreeSession): SendStep | undefined {
    const { id, path } = change
    const comments = readComments(path)
    if (runs.isBusy(id) || waitingComments(comments).length === 0) return undefined
    const heldAt = held.heldAt(id)
    const due = recipients(change, comments)
      .map((recipient) => {
        const waiting = waitingFor(comments, recipient.target.key, recipient)
        const step = nextStep(waiting, { heldAt, now: Date.now() })
        return { ...recipient, step, writtenAt: lastWritten(waiting) }
      })
      .filter(({ step, target, writtenAt }) => {
        return step !== 'send' || !(activity.hasResumed(target) || activity.wasJustStopped(target, writtenAt))
      })
    const next = due.find(({ step }) => step === 'send') ?? due.find(({ step }) => step === 'stale') ?? due[0]
    if (next?.step === 'send') void send(change, next.target)
    return next?.step
  }

  async function send(change: WorktreeSession, target: AgentSession): Promise<void> {
    const sent = await wake(change, target, 'sent automatically')
    if (!('count' in sent)) return
    const comments = sent.count === 1 ? 'comment' : 'comments'
    tracker.emit('log', `sent ${sent.count} waiting ${comments} to ${target.name} on ${changeLabel(change)}`)
  }

  /** Returns the idle agents that comments are waiting for, best match first. */
  function recipients(change: WorktreeSession, comments: readonly Comment[]): Recipient[] {
    const isAwaited = (recipient: Recipient) => waitingFor(comments, recipient.target.key, recipient).length > 0
    const known = targets.resumableIn(change)
    const found = known.length === 0 && stored(change)
    return (found ? [found] : known.filter(({ state }) => state === 'idle'))
      .map((target) => ({ target, ...targets.filterFor(change.id, target.key) }))
      .filter(isAwaited)
  }

  /** Returns the latest stored conversation of a worktree without known agents. */
  function stored(change: WorktreeSession): AgentSession | undefined {
    const now = Date.now()
    if (now - (searchedAt.get(change.id) ?? 0) < SEARCH_MS) return undefined
    searchedAt.set(change.id, now)
    const found = targets.attachLatestStored(change)
    if (found) tracker.emit('log', `found ${found.name}'s last session on ${changeLabel(change)} on disk`)
    // An agent that started before its hooks were connected doesn't report, but may be working.
    return found && activity.hasResumed(found, now - RECENT_MS) ? undefined : found
  }

  return {
    autoSend,
    sendSoon() {
      if (persist) setTimeout(autoSend, SOON_MS).unref()
    },
  }
}

/** Decides what to do with comments for an idle agent. `heldAt` is the time from `HeldSends.heldAt`. */
export function nextStep(comments: readonly Comment[], { heldAt, now }: { heldAt?: number; now: number }): SendStep {
  const newest = lastWritten(comments)
  if (heldAt !== undefined && newest <= heldAt) return 'held'
  if (now - newest >= STALE_MS) return 'stale'
  // A time in the future means that the clock was set back.
  return now - newest > PAUSE_MS || newest > now ? 'send' : 'pause'
}

const lastWritten = (comments: readonly Comment[]) => Math.max(0, ...comments.map(lastAsked))
