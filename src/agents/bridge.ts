import type { Comment } from '../../common/records/comments.ts'
import { unseen } from '../comments/comment-rules.ts'
import { type AutoSend, createAutoSend } from './delivery/auto-send.ts'
import { createDelivery, type Delivery } from './delivery/delivery.ts'
import type { BridgeHost } from './runs/bridge-host.ts'
import { type DeliveryState, newDeliveryState } from './runs/delivery-state.ts'
import { createTranscriptImports, type TranscriptImports } from './transcript-imports.ts'

/** The engine's part that carries comments to agents, and what they say and show back. */
export interface AgentBridge extends DeliveryState, Delivery, AutoSend, TranscriptImports {
  /** The same comments, those with an answer that is new to the reviewer marked as `unseen`. */
  withUnseen(comments: readonly Comment[]): Comment[]
}

export interface BridgeOptions {
  /** From when on agents' answers count as new, in ISO 8601. */
  answersSince: string
  /** How long Codex has to start on a queued message. */
  pickupMs?: number
}

export function createAgentBridge(host: BridgeHost, { answersSince, pickupMs }: BridgeOptions): AgentBridge {
  const state = newDeliveryState()
  const delivery = createDelivery({ host, state, pickupMs, sendSoon: () => autoSend.sendSoon() })
  const autoSend = createAutoSend(host, state, delivery)
  return {
    ...state,
    ...delivery,
    ...autoSend,
    ...createTranscriptImports(host, delivery),
    withUnseen: (comments) =>
      comments.map((comment) => (unseen(comment, answersSince) ? { ...comment, unseen: true } : comment)),
  }
}
