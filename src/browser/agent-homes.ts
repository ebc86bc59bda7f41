import { realPath } from '../base/files/paths.ts'
import { home } from '../base/state/home.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'

/** Where a conversation works now, and when it told so, in milliseconds. */
interface AgentPlace {
  cwd: string
  at: number
}

/** Where the conversations that began in a folder went from there. An agent's browser tool knows only that folder. */
export interface AgentHomes {
  /** Where the latest conversation that began in a folder works now; the folder itself where none is known. */
  workDir(folder: string): string
  /** Notes where a conversation works, by its key, that began in `folder`; nothing for one that is over. */
  noteWorkDir(key: string, folder: string, cwd: string | undefined): void
}

const RECENT_MS = 6 * 60 * 60 * 1000

type Stored = Record<string, Record<string, AgentPlace>>

/** Without `persist`, nothing is read or written. */
export function createAgentHomes(persist: boolean): AgentHomes {
  /** By the folder's real path, then by the conversation's key. */
  const homes = new Map<string, Map<string, AgentPlace>>()
  const since = Date.now() - RECENT_MS
  for (const [folder, places] of Object.entries(persist ? readJson<Stored>(file(), {}) : {})) {
    const recent = Object.entries(places ?? {}).filter(
      ([, place]) => typeof place?.cwd === 'string' && place.at > since,
    )
    if (recent.length > 0) homes.set(folder, new Map(recent))
  }

  /** Keeps them for the next engine. */
  function save(): void {
    if (!persist) return
    const entries = [...homes].map(([folder, places]) => [folder, Object.fromEntries(places)])
    try {
      writeJson(file(), Object.fromEntries(entries))
    } catch {
      // Only a restart would miss it, and the agents' next steps tell it again.
    }
  }

  return {
    workDir(folder) {
      const since = Date.now() - RECENT_MS
      const places = [...(homes.get(folder)?.values() ?? [])].filter(({ at }) => at > since)
      return places.sort((a, b) => b.at - a.at)[0]?.cwd ?? folder
    },
    noteWorkDir(key, folder, cwd) {
      const start = realPath(folder)
      const places = homes.get(start) ?? new Map<string, AgentPlace>()
      if (cwd === undefined) places.delete(key)
      else places.set(key, { cwd: realPath(cwd), at: Date.now() })
      if (places.size > 0) homes.set(start, places)
      else homes.delete(start)
      save()
    },
  }
}

const file = () => home('agent-homes.json')
