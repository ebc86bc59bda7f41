import type { AgentSession } from '../../common/records/agents.ts'
import type { WorktreeSession } from '../work/worktree-session.ts'
import type { BridgeHost } from './bridge-host.ts'
import type { Delivery } from './delivery.ts'
import type { DeliveryState } from './delivery-state.ts'

/** Sends what waits to idle agents, without being asked. */
export interface AutoSend {
  /** One pass over every listed worktree. */
  autoSend(): void
  /** Has a pass follow as soon as the reviewer pauses. */
  sendSoon(): void
  /** A conversation that can take what waits although none is known to be idle. */
  reachable(session: WorktreeSession, target?: AgentSession): AgentSession | undefined
}

export function createAutoSend(_host: BridgeHost, _state: DeliveryState, _delivery: Delivery): AutoSend {
  return { autoSend() {}, sendSoon() {}, reachable: () => undefined }
}
