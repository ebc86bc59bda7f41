import { join } from 'node:path'
import { stateIn, statsOf } from '../../base/files/file-state.ts'
import type { Change } from './change.ts'
import { diffRules } from './diff-rules.ts'

/** Cache keys for what git reports about a change. */
export interface ChangeSigns {
  /** Identifies the current content by blob id, or else by the state of the file. Undefined if it can't be cached. */
  content(change: Change): string | undefined
  /** Identifies everything that determines git's output. `after` is the current content. */
  change(change: Change, after: string): string
}

/** False for nested repositories, conflicts, and files that became links. */
export const isOfBlobs = ({ status, modes }: Change): boolean => /[ADMR]/.test(status) && !modes.includes('160000')

/** `changes` must contain all changes of the worktree. */
export function signsIn(worktree: string, changes: readonly Change[]): ChangeSigns {
  const rules = diffRules(worktree, changes)
  return {
    content(change) {
      const { path, after } = change
      if (!isOfBlobs(change)) return undefined
      if (after) return after
      const file = join(worktree, path)
      const stat = statsOf(file)
      const state = stat && stateIn(stat)
      return state && `${rules(path)} ${file} ${state}`
    },
    change({ path, oldPath, modes, before }, after) {
      const names = path === oldPath ? [rules(path), path] : [rules(path), path, rules(oldPath), oldPath]
      return [modes, before, after, ...names].join('\0')
    },
  }
}
