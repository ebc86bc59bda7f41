import { branchRef, originRef } from '../git/refs.ts'
import { gitAsync } from '../git/run-git.ts'
import type { Worktree } from '../git/worktrees.ts'

/** How the commits of a worktree stand against the main branch. */
export interface OwnCommits {
  /** Where HEAD left the main branch; "HEAD" on that branch itself, and where the two have nothing in common. */
  base: string
  /** Commits after the base, and commits of the main branch that HEAD lacks. */
  ahead: number
  behind: number
  /** The subject of the first commit, and the time of the latest in milliseconds. */
  subject?: string
  committedAt: number
}

const NONE: OwnCommits = { base: 'HEAD', ahead: 0, behind: 0, committedAt: 0 }

/** Reads a worktree's own commits; git's failures count as none. */
export async function readOwnCommits({ path, branch }: Worktree, main: string): Promise<OwnCommits> {
  if (branch === main) return NONE
  // After a pull only origin's copy has moved, and the pulled commits aren't the work's own: the nearer copy counts.
  const bases = await Promise.all([branchRef(main), originRef(main)].map((target) => baseAt(path, target)))
  const [nearest] = bases.flat().sort((a, b) => a.ahead - b.ahead)
  if (!nearest) return NONE
  const [behind, log] = await Promise.all([
    countCommits(path, `HEAD..${branchRef(main)}`),
    nearest.ahead > 0 ? gitAsync(path, ['log', '--format=%ct %s', `${nearest.base}..HEAD`]) : '',
  ])
  const commits = log.split('\n').filter(Boolean)
  return {
    ...nearest,
    behind,
    subject: commits.at(-1)?.replace(/^\d+ /, '').trim() || undefined,
    committedAt: Number.parseInt(commits[0] ?? '0', 10) * 1000,
  }
}

async function baseAt(path: string, target: string): Promise<Pick<OwnCommits, 'base' | 'ahead'>[]> {
  const base = (await gitAsync(path, ['merge-base', 'HEAD', target])).trim()
  return base ? [{ base, ahead: await countCommits(path, `${base}..HEAD`) }] : []
}

const countCommits = async (path: string, range: string) =>
  Number.parseInt(await gitAsync(path, ['rev-list', '--count', range]), 10) || 0
