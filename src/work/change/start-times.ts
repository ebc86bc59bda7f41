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

/** Stores when the work in a worktree began; undefined if it has ended. */
export function storeStart(id: string, at: number | undefined): void {
  if (storedStart(id) === at) return
  const change = ({ [id]: _, ...others }: Times): Times => {
    const times = Object.entries(at === undefined ? others : { ...others, [id]: at })
    return Object.fromEntries(times.slice(-MOST_TIMES))
  }
  // Not fatal: the list only has another order after a restart.
  attempt(() => changeJson<Times>(file(), {}, change))
}
