import type { Comment, Delivery } from '../../../common/records/comments.ts'
import { messageOf } from '../../base/message-of.ts'
import { readComments, whenWritten } from '../../comments/comment-file.ts'
import { type Portion, waitingFor } from '../../comments/comment-rules.ts'
import { claim, unclaim } from '../../comments/comments.ts'
import { worktreeState } from '../../comments/worktree-snapshots.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import type { RunLog } from '../runs/agent-run.ts'
import { tellComments } from '../runs/bridge-host.ts'
import type { DeliveryState } from '../runs/delivery-state.ts'
import { type Bridge, type Ending, holding } from '../runs/worktree-run.ts'

/** How many comments were handed over, or why none were, in a sentence for the person. */
export type Sent = { count: number } | { error: string }

const BUSY = 'An agent is already running for this worktree.'

/** Comments on their way to somebody. */
export interface Parcel {
  session: WorktreeSession
  /** A conversation's key, or the address of a new one. */
  recipient: { key: string; name: string }
  via: Delivery['via']
  portion: Portion
}

/** Claims what waits and has it carried to the recipient; answers as soon as it is claimed. Never rejects. */
export async function handOver(
  bridge: Bridge,
  parcel: Parcel,
  log: RunLog,
  carry: (claimed: readonly Comment[]) => Promise<Ending>,
): Promise<Sent | undefined> {
  const { session } = parcel
  if (bridge.state.runs.has(session.id)) return { error: BUSY }
  if (!isWaiting(parcel)) return undefined
  try {
    const claimed = await holding(bridge, session, log, () => take(parcel), carry)
    if (!claimed) return undefined
    tellComments(bridge.host, session.id)
    return { count: claimed.length }
  } catch (error) {
    return { error: messageOf(error) }
  }
}

/** Claims what waits for a recipient; nothing when that is nothing. */
export async function take(parcel: Parcel): Promise<readonly Comment[] | undefined> {
  const { session, recipient, via, portion } = parcel
  if (!isWaiting(parcel)) return undefined
  // Without it the answers just don't tell which files they changed.
  const baseline = await worktreeState(session.path, session.base).catch(() => undefined)
  await whenWritten(session.path)
  const claimed = claim(session.path, recipient, via, { baseline, ...portion })
  return claimed.length > 0 ? claimed : undefined
}

const isWaiting = ({ session, recipient, portion }: Parcel) =>
  waitingFor(readComments(session.path), recipient.key, portion).length > 0

/**
 * Has comments wait again that never reached anybody. On a full disk that can't be noted at once: then it is tried again and
 * again, for they would be lost otherwise.
 */
export async function giveBack(
  { host, state }: Pick<Bridge, 'host'> & { state: Pick<DeliveryState, 'undelivered'> },
  worktree: string,
  claimed: readonly Comment[],
): Promise<void> {
  try {
    await whenWritten(worktree)
    unclaim(worktree, claimed)
  } catch (error) {
    state.undelivered.add({ worktree, claimed })
    host.ws.emit('log', `couldn't note yet that comments in ${worktree} wait again: ${messageOf(error)}`)
  }
}

/** Tries again what `giveBack` couldn't do. */
export function retryGivingBack({ state }: Bridge): void {
  for (const parcel of state.undelivered) {
    try {
      unclaim(parcel.worktree, parcel.claimed)
      state.undelivered.delete(parcel)
    } catch {
      // The disk is still full.
    }
  }
}

/**
 * After a run that died or was stopped: has all comments wait again that its conversations were handed since `claimed` was, and
 * haven't answered. What the run's own hooks took in, in any worktree, is lost with it. Gives them all.
 */
export async function takeBack(
  bridge: Bridge,
  claimed: readonly Comment[],
  keys: readonly string[],
): Promise<Comment[]> {
  const { ws } = bridge.host
  // No hook tells of such an end, and nothing would ever be sent to an agent that seems to be at work.
  for (const key of keys) ws.setIdle(key)
  const since = claimed[0]?.delivered?.at ?? ''
  const all: Comment[] = []
  for (const { path } of ws.sessions.values()) {
    const given = readComments(path).filter(
      ({ delivered }) => delivered && keys.includes(delivered.to) && delivered.at >= since,
    )
    if (given.length === 0) continue
    await giveBack(bridge, path, given)
    all.push(...given)
  }
  return all
}
