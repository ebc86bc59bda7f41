import type { ChangedFile, WorktreeState } from '../../common/records/comments.ts'

/** The changed files of a worktree as they are now, kept as snapshots; the first 500. */
export async function worktreeState(_worktree: string, _base: string): Promise<WorktreeState> {
  return {}
}

/** Keeps a file as it is at the base, and gives its SHA-1; '' when it isn't there. */
export async function baseSnapshot(_worktree: string, _base: string, _path: string): Promise<string> {
  return ''
}

/** Keeps a file as it is now, and gives its SHA-1; '' when it is gone. */
export async function workingSnapshot(_worktree: string, _path: string): Promise<string> {
  return ''
}

/** What changed between two states of a worktree, file by file, sorted. */
export async function changesBetween(
  _worktree: string,
  _base: string,
  _before: WorktreeState,
  _now: WorktreeState,
): Promise<ChangedFile[]> {
  return []
}
