import type { AgentSession } from '../../common/records/agents.ts'
import type { Delivery as HandOver } from '../../common/records/comments.ts'
import type { WorktreeSession } from '../work/worktree-session.ts'
import type { BridgeHost } from './bridge-host.ts'
import type { DeliveryState, RunnableKind } from './delivery-state.ts'

/** How many comments were handed over, or why none were, in a sentence for the person. */
export type Sent = { count: number } | { error: string }

/** Carries waiting comments to agents that are not at work, without waiting for their next hook. */
export interface Delivery {
  /** Whether the conversation is stored on disk, so that it can go on in the background. */
  resumable(agent: AgentSession): boolean
  /** Whether the conversation can be given comments, and is listed with its change. */
  shown(agent: AgentSession): boolean
  /** The worktree's latest conversation that can be resumed; it may be at work. */
  bestTarget(session: WorktreeSession): AgentSession | undefined
  /** Hands what waits for an idle conversation to it. The answer comes once it is handed over, the outcome as events. */
  wake(session: WorktreeSession, target: AgentSession, via: HandOver['via']): Promise<Sent>
  /** Hands what waits to a new conversation. */
  startNew(session: WorktreeSession, kind: RunnableKind): Promise<Sent>
  /** Runs the person's own agent command on the worktree's open comments. */
  dispatch(session: WorktreeSession, command: string): void
  /** Interrupts the worktree's run, by session id, for an urgent comment. */
  hurry(id: string): void
  /** Leaves comments for conversations that are no longer offered to any other, and tells how many. */
  readdressGone(session: WorktreeSession): number
  /** Records what the agents' latest answers changed. */
  noteChanges(worktree: string, base: string): Promise<void>
}

export interface DeliveryNeeds {
  host: BridgeHost
  state: DeliveryState
  /** Sends what waits by then, a moment from now. */
  sendSoon(): void
  /** How long Codex has to start on a queued message. */
  pickupMs?: number
}

export function createDelivery(_needs: DeliveryNeeds): Delivery {
  return {
    resumable: () => false,
    shown: (agent) => agent.state === 'working',
    bestTarget: () => undefined,
    wake: async () => ({ error: 'No comments are waiting for this agent.' }),
    startNew: async () => ({ error: 'Nothing is waiting to send.' }),
    dispatch() {},
    hurry() {},
    readdressGone: () => 0,
    noteChanges: async () => {},
  }
}
