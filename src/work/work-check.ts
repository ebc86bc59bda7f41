import { createHash } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { readStatus, type StatusEntry } from '../git/status.ts'
import type { Worktree } from '../git/worktrees.ts'
import type { OwnCommits } from './own-commits.ts'
import type { WorktreeSession } from './worktree-session.ts'

/** What one look at a worktree finds. */
export type WorkFacts = Pick<
  WorktreeSession,
  'base' | 'ahead' | 'behind' | 'changed' | 'active' | 'touchedAt' | 'subject' | 'workKey'
> & { fingerprint: string }

/** Looks at a worktree's files; with its commits that tells how its work stands. */
export async function checkWorktree({ path, head = '' }: Worktree, commits: OwnCommits): Promise<WorkFacts> {
  const { base, ahead, behind, subject, committedAt } = commits
  const changed = (await readStatus(path)).filter(isOwn)
  const edited = changed.map((entry) => editedAt(path, entry))
  // Times are part of it, since editing an edited file again changes nothing in git's list.
  const edits = `${changed.map((entry) => `${entry.code} ${entry.path}`).join('\n')}|${edited.join(',')}`
  return {
    base,
    ahead,
    behind,
    changed: changed.length,
    active: changed.length > 0 || ahead > 0,
    touchedAt: edited.reduce((latest, time) => Math.max(latest, time), committedAt) || undefined,
    subject,
    workKey: createHash('sha1').update(`${head}|${edits}`).digest('hex').slice(0, 12),
    fingerprint: `${head}|${base}|${edits}`,
  }
}

/** Not our own files; nor the folder of a worktree or repository inside this one, whose work is its own. */
const isOwn = ({ path }: StatusEntry) => !path.startsWith('.quillmap/') && !path.endsWith('/')

function editedAt(worktree: string, entry: StatusEntry): number {
  try {
    return lstatSync(join(worktree, entry.path)).mtimeMs
  } catch {
    // Deleted, or in a folder that may be listed but not entered: one such file must not stop the look at all worktrees.
    return 0
  }
}
