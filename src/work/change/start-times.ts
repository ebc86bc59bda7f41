import { attempt } from '../../../common/attempt.ts'
import { home } from '../../base/state/home.ts'
import { changeJson, readJson } from '../../base/state/json-file.ts'

/** In milliseconds, by change id. */
type Times = Record<string, number>

const MOST_TIMES = 1000

const file = () => home('start-times.json')

/** Returns when the work in a worktree began, if it had begun when an earlier engine stopped. */
export function storedStart(id: string): number | undefined {
  const at: unknown = readJson<Times>(file(), {})[id]
  return typeof at === 'number' ? at : undefined
}

/** Stores when the work in some worktrees began; undefined where it has ended. */
export function storeStarts(starts: ReadonlyMap<string, number | undefined>): void {
  const known = readJson<Times>(file(), {})
  const moved = [...starts].filter(([id, at]) => known[id] !== at)
  if (moved.length === 0) return
  const change = (before: Times): Times => {
    const times = { ...before }
    for (const [id, at] of moved) {
      // The latest ones are at the end.
      delete times[id]
      if (at !== undefined) times[id] = at
    }
    return Object.fromEntries(Object.entries(times).slice(-MOST_TIMES))
  }
  // Not fatal: the list only has another order after a restart.
  attempt(() => changeJson<Times>(file(), {}, change))
}
