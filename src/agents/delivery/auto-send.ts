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

/** A conversation that something waits for; what is for anybody goes to one of them alone. */
interface Recipient {
  target: AgentSession
  addressedOnly: boolean
  since: string | undefined
}

/** Sends what waits to idle agents, without being asked. */
export interface AutoSend {
  /** One pass over every listed worktree. */
  autoSend(): void
  /** Has a pass follow as soon as the reviewer pauses. */
  sendSoon(): void
}

/** The reviewer may be writing the next comment, which then goes along. */
const PAUSE_MS = 300
const SOON_MS = PAUSE_MS + 20
/** What has waited for so long goes only when the reviewer says so. */
const STALE_MS = 30 * 60_000
/** How often to look for a conversation on disk. */
const LOOK_MS = 10_000
/** A conversation found there that wrote so lately goes on, unless it says that it is done. */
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
  /** By worktree. */
  const lookedAt = new Map<string, number>()

  function autoSend(): void {
    claims.retryUnclaiming()
    turns.noteEnds()
    for (const session of ws.sessions.values()) {
      const isEmpty = !held.isSendHeld(session.id) && readComments(session.path).length === 0
      // There is another pass in a second.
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

  /** A conversation that was begun for a comment and then ended goes on with it: nobody else answers to that address. */
  function readdressBegun({ id, path }: WorktreeSession): void {
    const begun = ws.agentsIn(id).map(({ kind }) => `new:${kind}`)
    readdress(path, (address) => begun.includes(address))
  }

  /** Sends what waits in a worktree if its time has come; tells how it stands. */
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

  /** The idle conversations that something waits for, the worktree's best one first. */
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

  /** The latest conversation on disk, in a worktree where none is known. */
  function stored(session: WorktreeSession): AgentSession | undefined {
    const now = Date.now()
    if (now - (lookedAt.get(session.id) ?? 0) < LOOK_MS) return undefined
    lookedAt.set(session.id, now)
    const found = targets.recallLatest(session)
    if (found) ws.emit('log', `found ${found.name}'s last session on ${nameOf(session)} on disk`)
    // It may be at work right now, with hooks that aren't connected yet.
    return found && turns.wentOn(found, now - RECENT_MS) ? undefined : found
  }

  return {
    autoSend,
    sendSoon() {
      if (persist) setTimeout(autoSend, SOON_MS).unref()
    },
  }
}

/** What is done with comments for an idle agent. Times are in milliseconds; `heldAt` is that of `HeldSends`. */
export function nextStep(comments: readonly Comment[], { heldAt, now }: { heldAt?: number; now: number }): SendStep {
  const newest = lastWritten(comments)
  if (heldAt !== undefined && newest <= heldAt) return 'held'
  if (now - newest >= STALE_MS) return 'stale'
  // Written later than now: the clock was set back since.
  return now - newest > PAUSE_MS || newest > now ? 'send' : 'pause'
}

const lastWritten = (comments: readonly Comment[]) => Math.max(0, ...comments.map(lastAsked))
