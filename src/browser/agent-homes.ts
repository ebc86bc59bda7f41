import { home } from '../base/state/home.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'

/** Where a conversation works now, and when it told so, in milliseconds. */
export interface AgentPlace {
  cwd: string
  at: number
}

/** Where the conversations that began in a folder went from there. An agent's browser tool knows only that folder. */
export interface AgentHomes {
  /** By the folder's real path, then by the conversation's key. */
  agentHomes: Map<string, Map<string, AgentPlace>>
  /** Keeps them for the next engine. */
  saveHomes(): void
}

const RECENT_MS = 6 * 60 * 60 * 1000

type Stored = Record<string, Record<string, AgentPlace>>

/** Without `persist`, nothing is read or written. */
export function createAgentHomes(persist: boolean): AgentHomes {
  const agentHomes: AgentHomes['agentHomes'] = new Map()
  const since = Date.now() - RECENT_MS
  for (const [folder, places] of Object.entries(persist ? readJson<Stored>(file(), {}) : {})) {
    const recent = Object.entries(places ?? {}).filter(
      ([, place]) => typeof place?.cwd === 'string' && place.at > since,
    )
    if (recent.length > 0) agentHomes.set(folder, new Map(recent))
  }
  return {
    agentHomes,
    saveHomes() {
      if (!persist) return
      const entries = [...agentHomes].map(([folder, places]) => [folder, Object.fromEntries(places)])
      try {
        writeJson(file(), Object.fromEntries(entries))
      } catch {
        // Only a restart would miss it, and the agents' next steps tell it again.
      }
    },
  }
}

/** Where the latest conversation that began in a folder works now; the folder itself where none is known. */
export function workDir({ agentHomes }: Pick<AgentHomes, 'agentHomes'>, folder: string): string {
  const since = Date.now() - RECENT_MS
  const places = [...(agentHomes.get(folder)?.values() ?? [])].filter(({ at }) => at > since)
  return places.sort((a, b) => b.at - a.at)[0]?.cwd ?? folder
}

const file = () => home('agent-homes.json')
