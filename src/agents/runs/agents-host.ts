import type { EngineEvents } from '../../../common/records/engine-events.ts'
import type { UsageEvents } from '../../account/usage/usage-events.ts'
import type { WorkTracker } from '../../work/work-tracker.ts'

/** What the agents' part needs of the engine around it. */
export interface AgentsHost {
  readonly tracker: WorkTracker
  /** Off for an engine that must leave no trace: nothing is sent or imported by itself. */
  readonly persist: boolean
  readonly usage: Pick<UsageEvents, 'capture'>
  send<K extends 'agent' | 'comments'>(name: K, data: EngineEvents[K]): void
}

/** Tells the pages that a worktree's comments changed, and its line in the list with them. */
export function notifyComments({ send, tracker }: Pick<AgentsHost, 'send' | 'tracker'>, changeId: string): void {
  send('comments', { session: changeId })
  tracker.emit('sessions')
}
