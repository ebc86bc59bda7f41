import type { EngineEvents } from '../../../common/records/engine-events.ts'
import type { UsageEvents } from '../../account/usage/usage-events.ts'
import type { Workspace } from '../../work/workspace.ts'

/** What the agents' part needs of the engine around it. */
export interface AgentsHost {
  readonly ws: Workspace
  /** Off for an engine that must leave no trace: nothing is sent or imported by itself. */
  readonly persist: boolean
  readonly usage: Pick<UsageEvents, 'capture'>
  send<K extends 'agent' | 'comments'>(name: K, data: EngineEvents[K]): void
}

/** Tells the pages that a worktree's comments changed, and its line in the list with them. */
export function tellComments({ send, ws }: Pick<AgentsHost, 'send' | 'ws'>, session: string): void {
  send('comments', { session })
  ws.emit('sessions')
}
