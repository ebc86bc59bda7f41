import { attempt } from '../../../common/attempt.ts'
import { isStillRunning } from '../../base/programs/processes.ts'
import { home } from '../../base/state/home.ts'
import { readJson, writeJson } from '../../base/state/json-file.ts'

/**
 * The running programs of agents, stored in `runs.json`. They continue when the engine ends, and the next engine finds
 * them there.
 */
export interface RunFile {
  began(id: string, pid: number | undefined): void
  ended(id: string): void
  /** Whether the last program of a change is still running. */
  isRunning(id: string): boolean
}

interface Run {
  pid: number
  /** When the program was started, in milliseconds. */
  at: number
}

/** Without `persist`, the file is neither read nor written. */
export function createRunFile(persist: boolean): RunFile {
  const file = home('runs.json')
  const runs = new Map(persist ? Object.entries(readJson<Record<string, Run>>(file, {})) : [])

  // Not fatal: only the next engine needs the file.
  const save = () => persist && attempt(() => writeJson(file, Object.fromEntries(runs)))

  const ended = (id: string) => void (runs.delete(id) && save())
  return {
    began(id, pid) {
      if (pid === undefined) return
      runs.set(id, { pid, at: Date.now() })
      save()
    },
    ended,
    isRunning(id) {
      const run = runs.get(id)
      if (!run) return false
      if (isStillRunning(run.pid, run.at)) return true
      ended(id)
      return false
    },
  }
}
