import type { AgentKind } from '../../../common/records/agents.ts'
import type { Comment } from '../../../common/records/comments.ts'

/** The agents that the engine can start and resume by itself. */
export type RunnableKind = Exclude<AgentKind, 'cursor'>

/** A program at work in a worktree. */
export interface ActiveRun {
  /** Asks it to stop, as Ctrl+C does; false when it is over. */
  interrupt(): boolean
}

/**
 * Where the carrying of comments to agents stands. Worktrees go by their session id, conversations by their key. Kept in
 * memory alone: a new engine starts afresh.
 */
export interface DeliveryState {
  /** The one send, new conversation or command at work in each worktree; null while it has no program to interrupt. Only `holding` adds to it. */
  runs: Map<string, ActiveRun | null>
  /** Worktrees whose run was asked to stop for an urgent comment. */
  interrupted: Set<string>
  /** The new conversation being started in a worktree. */
  starting: Map<string, RunnableKind>
  /** Conversations that can't be resumed, until their own hook names the transcript. */
  lost: Set<string>
  /** Conversations, by Codex's own id, that its app is known to hold open. */
  appThreads: Set<string>
  /** Comments, by id, that lie in Codex's queue without having been started on. A second copy there would run as well. */
  missedPickup: Set<string>
  /** Comments that reached nobody, but couldn't be made to wait again yet. */
  undelivered: Set<{ worktree: string; claimed: readonly Comment[] }>
  /** Worktrees whose send failed, with when the reviewer last wrote: nothing goes by itself until they write again. */
  heldSends: Map<string, number>
  /** Worktrees whose waiting comments are too old to go by themselves. */
  staleSends: Set<string>
  /** Conversations that were told of the agents' browser. */
  toldBrowser: Set<string>
}

export function newDeliveryState(): DeliveryState {
  return {
    runs: new Map(),
    interrupted: new Set(),
    starting: new Map(),
    lost: new Set(),
    appThreads: new Set(),
    missedPickup: new Set(),
    undelivered: new Set(),
    heldSends: new Map(),
    staleSends: new Set(),
    toldBrowser: new Set(),
  }
}
