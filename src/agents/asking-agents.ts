import { canBeWoken } from '../../common/agent-kinds.ts'
import type { AgentsHost } from './runs/agents-host.ts'
import { asksUser } from './transcripts/asking.ts'

/** Tracks which working agents wait for the user in their own terminal. */
export interface AskingAgents {
  /** `key` is the key of a conversation. */
  isAsking(key: string): boolean
  /** Must be called regularly. */
  checkAsking(): Promise<void>
}

export function createAskingAgents({ tracker }: Pick<AgentsHost, 'tracker'>): AskingAgents {
  let asking = new Set<string>()

  return {
    isAsking: (key) => asking.has(key),
    async checkAsking() {
      const found = new Set<string>()
      const working = [...tracker.changes.values()]
        .flatMap(({ id, active }) => (active ? tracker.agents.in(id) : []))
        .filter(({ kind, state }) => state === 'working' && canBeWoken(kind))
      // An agent may be listed with several changes.
      for (const agent of new Map(working.map((each) => [each.key, each])).values()) {
        if (await asksUser(agent)) found.add(agent.key)
      }
      const before = asking
      asking = found
      if (found.size !== before.size || [...found].some((key) => !before.has(key))) tracker.emit('sessions')
    },
  }
}
