import { join } from 'node:path'
import { stateIn, statsOf } from '../../base/files/file-state.ts'
import type { Change } from './change.ts'
import { diffRules } from './diff-rules.ts'

/** Texts by which what git said of a change is found again. */
export interface ChangeSigns {
  /** Stands for the file's content now: its blob, or the state in which it lies in the worktree. */
  content(change: Change): string | undefined
  /** Stands for all that decides what git says of a change; `after` is its content now. */
  change(change: Change, after: string): string
}

/** Whether a change is one from a blob to another: not of a repository inside this one, nor of a file that became a link. */
export const isOfBlobs = ({ status, modes }: Change): boolean => /[ADMR]/.test(status) && !modes.includes('160000')

/** `changes` are all that the worktree has. */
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
