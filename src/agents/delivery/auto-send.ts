import type { AgentSession } from '../../../common/records/agents.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { waiting, waitingFor } from '../../comments/claim-rules.ts'
import { isBeingWritten, readComments } from '../../comments/comment-file.ts'
import { lastAsked } from '../../comments/comment-rules.ts'
import { readdress } from '../../comments/comments.ts'
import { type WorktreeSession, workSince } from '../../work/session/worktree-session.ts'
import type { AgentsHost } from '../runs/agents-host.ts'
import { nameOf, type WorktreeRuns } from '../runs/worktree-runs.ts'
import type { Claims } from './claims.ts'
import type { HeldSends, SendStep } from './held-sends.ts'
import type { InHand } from './in-hand.ts'
import type { Wake } from './sends.ts'
import type { Targets } from './targets.ts'
import type { Turns } from './turns.ts'

/** `addressedOnly`: leaves out comments that any agent may take, so that only one agent gets them. */
interface Recipient {
  target: AgentSession
  addressedOnly: boolean
  since: string | undefined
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
const LOOK_MS = 10_000
/** A stored conversation written to within this time counts as active, unless its transcript says that it ended. */
const RECENT_MS = 2 * 60_000

interface AutoSendNeeds {
  host: AgentsHost
  runs: Pick<WorktreeRuns, 'isOccupied'>
  claims: Pick<Claims, 'retryUnclaiming'>
  targets: Targets
  held: HeldSends
  turns: Turns
  inHand: InHand
  wake: Wake
}

export function createAutoSend(needs: AutoSendNeeds): AutoSend {
  const { host, runs, claims, targets, held, turns, inHand, wake } = needs
  const { ws, persist } = host
  /** Time of the last search for stored conversations, by change id. */
  const lookedAt = new Map<string, number>()

  function autoSend(): void {
    claims.retryUnclaiming()
    turns.noteEnds()
    for (const session of ws.sessions.values()) {
      const isEmpty = !held.isSendHeld(session.id) && readComments(session.path).length === 0
      // Skip locked files instead of blocking; the next check is a second away.
      if (!session.active || isEmpty || isBeingWritten(session.path)) continue
      try {
        inHand.recover(session)
        if (!runs.isOccupied(session.id)) readdressBegun(session)
        targets.readdressGone(session)
        if (held.noteStep(session.id, sendDue(session))) ws.emit('sessions')
      } catch (error) {
        ws.emit('log', `couldn't send what waits on ${nameOf(session)}: ${error}`)
      }
    }
  }

  /** Releases comments addressed to a new conversation (`new:claude`) that has since started and ended. */
  function readdressBegun({ id, path }: WorktreeSession): void {
    const begun = ws.agentsIn(id).map(({ kind }) => `new:${kind}`)
    readdress(path, (address) => begun.includes(address))
  }

  /** Sends the waiting comments that are due. Returns what was decided, or undefined if nobody can receive them. */
  function sendDue(session: WorktreeSession): SendStep | undefined {
    const { id, path } = session
    const comments = readComments(path)
    if (runs.isOccupied(id) || waiting(comments).length === 0) return undefined
    const heldAt = held.heldAt(id)
    const due = recipients(session, comments)
      .map((recipient) => {
        const portion = waitingFor(comments, recipient.target.key, recipient)
        const step = nextStep(portion, { heldAt, now: Date.now() })
        return { ...recipient, step, writtenAt: lastWritten(portion) }
      })
      .filter(({ step, target, writtenAt }) => {
        return step !== 'send' || !(turns.wentOn(target) || turns.wasJustStopped(target, writtenAt))
      })
    const next = due.find(({ step }) => step === 'send') ?? due.find(({ step }) => step === 'stale') ?? due[0]
    if (next?.step === 'send') void send(session, next)
    return next?.step
  }

  async function send(session: WorktreeSession, { target, addressedOnly, since }: Recipient): Promise<void> {
    const sent = await wake(session, target, 'sent automatically', { addressedOnly, since })
    if (!('count' in sent)) return
    const comments = sent.count === 1 ? 'comment' : 'comments'
    ws.emit('log', `sent ${sent.count} waiting ${comments} to ${target.name} on ${nameOf(session)}`)
  }

  /** Returns the idle agents that comments are waiting for, best match first. */
  function recipients(session: WorktreeSession, comments: readonly Comment[]): Recipient[] {
    const since = workSince(session)
    const isAwaited = (recipient: Recipient) => waitingFor(comments, recipient.target.key, recipient).length > 0
    const known = targets.targets(session).map((target, nth) => {
      return { target, since, addressedOnly: nth > 0 || !targets.takesAny(session.id, target.key) }
    })
    if (known.length > 0) {
      return known.filter((recipient) => recipient.target.state === 'idle' && isAwaited(recipient))
    }
    const found = stored(session)
    return found ? [{ target: found, since, addressedOnly: false }].filter(isAwaited) : []
  }

  /** Returns the latest stored conversation of a worktree without known agents. */
  function stored(session: WorktreeSession): AgentSession | undefined {
    const now = Date.now()
    if (now - (lookedAt.get(session.id) ?? 0) < LOOK_MS) return undefined
    lookedAt.set(session.id, now)
    const found = targets.recallLatest(session)
    if (found) ws.emit('log', `found ${found.name}'s last session on ${nameOf(session)} on disk`)
    // An agent that started before its hooks were connected doesn't report, but may be working.
    return found && turns.wentOn(found, now - RECENT_MS) ? undefined : found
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
