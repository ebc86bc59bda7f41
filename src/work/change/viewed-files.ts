import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DiffHunk } from '../../../common/records/diff.ts'
import { changedAt } from '../../base/files/paths.ts'
import { keepSnapshot } from '../../base/state/hash-store.ts'
import { home } from '../../base/state/home.ts'
import { diffFiles, NO_FILE } from '../../git/changes/diff-files.ts'
import { workingFile } from '../../git/files/working-files.ts'
import { loadSnapshots, saveSnapshots } from './work-state.ts'
import type { WorktreeSession } from './worktree-session.ts'

type Worktree = Pick<WorktreeSession, 'id' | 'path'>
type AnalyzedWork = Pick<WorktreeSession, 'analyzedAt' | 'pending'>

/** Edits of a file since the user viewed it. `at` is the time of viewing, in milliseconds as text. */
export type SinceViewed = { hunks: DiffHunk[]; at: string } | { hunks: null }

/** The key for the time of viewing. Paths can't contain NUL, so it can't be another file's. */
const timeKey = (path: string) => `${path}\0at`

/**
 * Stores the current content of these files, so that later edits can be shown separately. Skips files with edits that
 * aren't analyzed yet, because the user hasn't seen those.
 */
export function keepViewed(change: Worktree & AnalyzedWork, paths: readonly string[]): void {
  const { id, path: worktree } = change
  const known = loadSnapshots()[id] ?? {}
  const seen = paths.flatMap((path) => {
    if (isEditedSince(change, path)) return []
    const file = workingFile(worktree, path)
    const hash = file && keepSnapshot(readFileSync(file))
    if (!hash || hash === known[path]) return []
    return [
      [path, hash],
      [timeKey(path), `${Date.now()}`],
    ]
  })
  if (seen.length > 0) saveSnapshots(id, { ...known, ...Object.fromEntries(seen) })
}

/** Whether a file was edited after the analysis on the page. */
const isEditedSince = ({ path: worktree, analyzedAt, pending }: Worktree & AnalyzedWork, path: string) =>
  pending?.files.includes(path) || (analyzedAt !== undefined && changedAt(join(worktree, path)) > analyzedAt)

/** Returns null as `hunks` if the file was never viewed or its stored content is gone. */
export async function sinceViewed({ id, path: worktree }: Worktree, path: string): Promise<SinceViewed> {
  const { [path]: hash, [timeKey(path)]: at = '' } = loadSnapshots()[id] ?? {}
  const before = hash && home('snapshots', hash)
  if (!before || !existsSync(before)) return { hunks: null }
  return { hunks: await diffFiles(worktree, before, workingFile(worktree, path) ?? NO_FILE), at }
}
