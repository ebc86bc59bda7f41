import { existsSync, readFileSync, statSync } from 'node:fs'
import { resolve } from 'node:path'
import type { DiffHunk } from '../../common/records/diff.ts'
import { keepSnapshot } from '../base/hash-store.ts'
import { home } from '../base/home.ts'
import { reallyContains, realPath } from '../base/paths.ts'
import { parseUnifiedDiff } from '../git/diff.ts'
import { gitOutput } from '../git/run-git.ts'
import { loadSnapshots, saveSnapshots } from '../work/session/work-state.ts'
import type { WorktreeSession } from '../work/session/worktree-session.ts'

type Worktree = Pick<WorktreeSession, 'id' | 'path'>

/** How a file changed since the reviewer viewed it, and when that was, in milliseconds as text. */
export type SinceViewed = { hunks: DiffHunk[]; at: string } | { hunks: null }

/** A path holds no NUL, so this is no other file's. */
const timeKey = (path: string) => `${path}\0at`

/** Keeps these files as they are now, so that later changes can be shown since the reviewer viewed them. */
export function keepViewed({ id, path: worktree }: Worktree, paths: readonly string[]): void {
  const known = loadSnapshots()[id] ?? {}
  const seen = paths.flatMap((path) => {
    const file = fileIn(worktree, path)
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
  const now = fileIn(worktree, path) ?? '/dev/null'
  const options = ['--no-index', '--no-color', '--no-ext-diff', '--no-textconv', '-U3']
  const [file] = parseUnifiedDiff(await gitOutput(worktree, ['diff', ...options, '--', before, now]))
  return { hunks: file?.hunks ?? [], at }
}

/** The file behind a path; undefined when it isn't there, or really lies outside of the worktree. */
function fileIn(worktree: string, path: string): string | undefined {
  const file = resolve(worktree, path)
  return reallyContains(worktree, file) && statSync(file).isFile() ? realPath(file) : undefined
}
