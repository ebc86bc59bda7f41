import { createHash } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { gitAsync } from '../git/run-git.ts'
import { readStatus, type StatusEntry } from '../git/status.ts'
import type { Worktree } from '../git/worktrees.ts'
import type { WorktreeSession } from './worktree-session.ts'

/** What one look at a worktree finds. */
export type WorkFacts = Pick<
  WorktreeSession,
  'base' | 'ahead' | 'behind' | 'changed' | 'active' | 'touchedAt' | 'subject' | 'workKey'
> & { fingerprint: string }

/** Reads how a worktree stands against the repository's main branch. Git's failures count as nothing found. */
export async function checkWorktree(worktree: Worktree, main: string): Promise<WorkFacts> {
  const { path, head = '' } = worktree
  const [{ base, ahead }, status] = await Promise.all([
    worktree.branch === main ? { base: 'HEAD', ahead: 0 } : nearestBase(path, main),
    readStatus(path),
  ])
  const own = status.filter(isOwn)
  const edited = own.map((entry) => editedAt(path, entry))
  const [behind, log] = await Promise.all([
    base === 'HEAD' ? 0 : countCommits(path, `HEAD..refs/heads/${main}`),
    ahead > 0 ? gitAsync(path, ['log', '--format=%ct %s', `${base}..HEAD`]) : '',
  ])
  const commits = log.split('\n').filter(Boolean)
  const edits = `${own.map((entry) => `${entry.code} ${entry.path}`).join('\n')}|${edited.join(',')}`
  return {
    base,
    ahead,
    behind,
    changed: own.length,
    active: own.length > 0 || ahead > 0,
    touchedAt: Math.max(Number.parseInt(commits[0] ?? '0', 10) * 1000, ...edited) || undefined,
    subject: commits.at(-1)?.replace(/^\d+ /, '').trim() || undefined,
    workKey: createHash('sha1').update(`${head}|${edits}`).digest('hex').slice(0, 12),
    // Times are part of it, since editing an edited file again changes nothing in git's list.
    fingerprint: `${head}|${base}|${edits}`,
  }
}

/**
 * Where HEAD left the main branch, by whichever copy of it is nearer: after a pull only origin's has moved, and the
 * pulled commits aren't the work's own.
 */
async function nearestBase(path: string, main: string): Promise<{ base: string; ahead: number }> {
  const bases = await Promise.all(
    [`refs/heads/${main}`, `refs/remotes/origin/${main}`].map(async (target) => {
      const base = (await gitAsync(path, ['merge-base', 'HEAD', target])).trim()
      return base ? [{ base, ahead: await countCommits(path, `${base}..HEAD`) }] : []
    }),
  )
  return bases.flat().reduce((best, next) => (next.ahead < best.ahead ? next : best), bases.flat()[0] ?? NO_BASE)
}

const NO_BASE = { base: 'HEAD', ahead: 0 }

const countCommits = async (path: string, range: string) =>
  Number.parseInt(await gitAsync(path, ['rev-list', '--count', range]), 10) || 0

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
