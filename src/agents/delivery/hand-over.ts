import type { Comment, Delivery } from '../../../common/records/comments.ts'
import { readComments } from '../../comments/comment-file.ts'
import { waitingFor } from '../../comments/comment-rules.ts'
import { claim, unclaim } from '../../comments/comments.ts'
import { worktreeState } from '../../comments/worktree-snapshots.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import type { BridgeHost } from '../runs/bridge-host.ts'
import type { DeliveryState } from '../runs/delivery-state.ts'

export interface Recipient {
  /** A conversation's key, or the address of a new one. */
  key: string
  name: string
  /** Codex gets answers to its own questions by themselves. */
  asksAlone: boolean
}

/**
 * Claims what waits for a recipient; never rejects. The worktree is held from this very moment for the run that follows, and
 * is free again when nothing was claimed.
 */
export async function takeWaiting(
  { runs }: DeliveryState,
  { id, path, base }: WorktreeSession,
  { key, name, asksAlone }: Recipient,
  via: Delivery['via'],
): Promise<{ claimed: readonly Comment[]; error?: string }> {
  if (waitingFor(readComments(path), key, asksAlone).length === 0) return { claimed: [] }
  runs.set(id, null)
  // Without it the answers just don't tell which files they changed.
  const baseline = await worktreeState(path, base).catch(() => undefined)
  try {
    const claimed = claim(path, { key, name }, via, { baseline, asksAlone })
    if (claimed.length === 0) runs.delete(id)
    return { claimed }
  } catch (error) {
    runs.delete(id)
    return { claimed: [], error: (error as Error).message }
  }
}

/**
 * After a run that died or was stopped: has all comments wait again that its conversations were handed since `claimed` was, and
 * haven't answered. What the run's own hooks took in, in any worktree, is lost with it. Gives them all.
 */
export function takeBack({ ws }: BridgeHost, claimed: readonly Comment[], keys: readonly string[]): Comment[] {
  // No hook tells of such an end, and nothing would ever be sent to an agent that seems to be at work.
  for (const key of keys) ws.setIdle(key)
  const since = claimed[0]?.delivered?.at ?? ''
  return [...ws.sessions.values()].flatMap(({ path }) => {
    const given = readComments(path).filter(
      ({ delivered }) => delivered && keys.includes(delivered.to) && delivered.at >= since,
    )
    unclaim(path, given)
    return given
  })
}
