import { realPath } from '../base/files/paths.ts'
import { home } from '../base/state/home.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'

/** `at` is when the conversation last reported its folder, in milliseconds. */
interface AgentPlace {
  cwd: string
  at: number
}

/** Tracks where conversations work after leaving their first folder. Agents' browser tools only know that one. */
export interface AgentHomes {
  /** Returns where the latest conversation that started in a folder works now, or the folder itself. */
  workDir(folder: string): string
  /** `key` identifies the conversation. `cwd` is undefined once it has ended. */
  noteWorkDir(key: string, folder: string, cwd: string | undefined): void
}

const RECENT_MS = 6 * 60 * 60 * 1000

type Stored = Record<string, Record<string, AgentPlace>>

/** Without `persist`, nothing is read or written. */
export function createAgentHomes(persist: boolean): AgentHomes {
  /** By the real path of the folder, then by the conversation's key. */
  const homes = new Map<string, Map<string, AgentPlace>>()
  const since = Date.now() - RECENT_MS
  for (const [folder, places] of Object.entries(persist ? readJson<Stored>(file(), {}) : {})) {
    const recent = Object.entries(places ?? {}).filter(
      ([, place]) => typeof place?.cwd === 'string' && place.at > since,
    )
    if (recent.length > 0) homes.set(folder, new Map(recent))
  }

  function save(): void {
    if (!persist) return
    const entries = [...homes].map(([folder, places]) => [folder, Object.fromEntries(places)])
    try {
      writeJson(file(), Object.fromEntries(entries))
    } catch {
      // Only a restart needs the file, and the agents' next steps report their folders again.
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
