import type { EngineEvents } from '../../../common/records/engine-events.ts'
import type { UsageEvents } from '../../account/usage/usage-events.ts'
import type { WorkTracker } from '../../work/work-tracker.ts'

/** The parts of the engine that the agent modules need. */
export interface AgentsHost {
  readonly tracker: WorkTracker
  /** False for an engine that must leave no trace. It sends and imports nothing automatically. */
  readonly persist: boolean
  readonly usage: Pick<UsageEvents, 'capture'>
  send<K extends 'agent' | 'comments'>(name: K, data: EngineEvents[K]): void
}

/** Tells the pages that the comments of a change have been updated, and refreshes the list of changes. */
export function notifyComments({ send, tracker }: Pick<AgentsHost, 'send' | 'tracker'>, changeId: string): void {
  send('comments', { session: changeId })
  tracker.emit('sessions')
}
