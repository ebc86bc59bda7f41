import { createHash } from 'node:crypto'

/** Pages, agents and stored files refer to worktrees by this id, so it must never change. */
export function changeIdOf(folder: string): string {
  return createHash('sha1').update(folder).digest('hex').slice(0, 10)
}
