import { readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { attempt } from '../../../common/attempt.ts'
import { changedAt } from '../../base/files/paths.ts'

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

/** Returns the commit of a merge that has conflicts or isn't committed yet. Undefined for several at once. */
export function mergedCommit(worktree: string): string | undefined {
  const text = attempt(() => readFileSync(join(gitFolder(worktree), 'MERGE_HEAD'), 'utf8')) ?? ''
  return /^(\w+)\n?$/.exec(text)?.[1]
}

/** Returns when the worktree last switched to another branch, in milliseconds. */
export const switchedAt = (worktree: string): number => changedAt(join(gitFolder(worktree), 'HEAD'))

/** Returns the current branch without running git; undefined if HEAD is detached, or the repository uses reftables. */
export function branchInHead(worktree: string): string | undefined {
  const text = attempt(() => readFileSync(join(gitFolder(worktree), 'HEAD'), 'utf8')) ?? ''
  const branch = /^ref: refs\/heads\/(.+)/.exec(text)?.[1]
  return branch === '.invalid' ? undefined : branch
}
