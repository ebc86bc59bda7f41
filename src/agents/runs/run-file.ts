import { attempt } from '../../../common/attempt.ts'
import { isStillRunning } from '../../base/programs/processes.ts'
import { home } from '../../base/state/home.ts'
import { readJson, writeJson } from '../../base/state/json-file.ts'

/** The agents' programs that run for us, in `runs.json`: they outlive an engine that ends, and the next one finds them there. */
export interface RunFile {
  began(id: string, pid: number | undefined): void
  ended(id: string): void
  /** Whether the program that was last noted for a worktree, by its session id, still runs. */
  isRunning(id: string): boolean
}

interface Run {
  pid: number
  /** When it began, in milliseconds. */
  at: number
}

/** Without `persist` nothing is stored, nor found. */
export function createRunFile(persist: boolean): RunFile {
  const file = home('runs.json')
  const runs = new Map(persist ? Object.entries(readJson<Record<string, Run>>(file, {})) : [])

  // When the disk is full, only the next engine would miss it.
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
