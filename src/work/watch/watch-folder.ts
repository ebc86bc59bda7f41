import type { Ignored } from '../../git/changes/status.ts'
import { isOnlyOurs } from '../../git/worktree/own-folder.ts'

export interface FolderWatch {
  /** False until all folders are watched. Before that, edits may be missed. */
  readonly isReady?: boolean
  close(): void
}

/**
 * Watches a folder recursively, or throws if that is impossible. `onEvent` gets the changed path relative to the
 * folder: '' for the whole folder, null if unknown. After `onError`, there are no more events. `ignored` is what git
 * ignored earlier, if known.
 */
export type WatchFolder = (
  folder: string,
  onEvent: (path: string | null) => void,
  onError: () => void,
  ignored?: Ignored,
) => FolderWatch

/** Whether a path, relative to the worktree, is never part of a change, even if git doesn't ignore it. */
export const isLeftOut = (worktree: string, path: string): boolean =>
  /(^|[\\/])(\.git|node_modules)([\\/]|$)/.test(path) || isOnlyOurs(worktree, path)
