import { createHash } from 'node:crypto'

/** The id of the worktree at this path, the same in every run: pages, agents and stored files name a worktree by it. */
export function changeIdOf(folder: string): string {
  return createHash('sha1').update(folder).digest('hex').slice(0, 10)
}
