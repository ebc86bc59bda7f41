import { readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'

/** Where git keeps a worktree's own files, its index among them; found without a git command. */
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

/** The git folder that all worktrees of a repository share; a linked worktree's own names it. */
export function sharedFolder(own: string): string {
  try {
    return resolve(own, readFileSync(join(own, 'commondir'), 'utf8').trim())
  } catch {
    return own
  }
}
