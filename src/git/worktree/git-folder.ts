import { readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'

/** Returns the folder with a worktree's own data, such as its index. */
export function gitFolder(worktree: string): string {
  const inside = join(worktree, '.git')
  try {
    if (statSync(inside).isDirectory()) return inside
    const text = readFileSync(inside, 'utf8')
    return resolve(worktree, text.replace(/^gitdir:\s*/, '').trim())
  } catch {
    return inside
  }
}

/** Returns the git folder that all worktrees share. `own` is the result of `gitFolder`. */
export function sharedFolder(own: string): string {
  try {
    return resolve(own, readFileSync(join(own, 'commondir'), 'utf8').trim())
  } catch {
    return own
  }
}
