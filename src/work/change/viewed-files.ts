import { existsSync, readFileSync } from 'node:fs'
import type { DiffHunk } from '../../../common/records/diff.ts'
import { keepSnapshot } from '../../base/state/hash-store.ts'
import { home } from '../../base/state/home.ts'
import { diffFiles, NO_FILE } from '../../git/changes/diff-files.ts'
import { workingFile } from '../../git/files/working-files.ts'
import { loadSnapshots, saveSnapshots } from './work-state.ts'
import type { WorktreeSession } from './worktree-session.ts'

type Worktree = Pick<WorktreeSession, 'id' | 'path'>

/** How a file changed since the reviewer viewed it, and when that was, in milliseconds as text. */
export type SinceViewed = { hunks: DiffHunk[]; at: string } | { hunks: null }

/** A path holds no NUL, so this is no other file's. */
const timeKey = (path: string) => `${path}\0at`

/** Keeps these files as they are now, so that later changes can be shown since the reviewer viewed them. */
export function keepViewed({ id, path: worktree }: Worktree, paths: readonly string[]): void {
  const known = loadSnapshots()[id] ?? {}
  const seen = paths.flatMap((path) => {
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

/** No hunks when the file was never viewed, or what was seen then is gone. */
export async function sinceViewed({ id, path: worktree }: Worktree, path: string): Promise<SinceViewed> {
  const { [path]: hash, [timeKey(path)]: at = '' } = loadSnapshots()[id] ?? {}
  const before = hash && home('snapshots', hash)
  if (!before || !existsSync(before)) return { hunks: null }
  return { hunks: await diffFiles(worktree, before, workingFile(worktree, path) ?? NO_FILE), at }
}
