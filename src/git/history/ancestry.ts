import { gitCached } from './git-cached.ts'

// Commits must be given by their full ids, because git's answers are cached.

/** Returns the latest common ancestor; '' if there is none. */
export async function mergeBase(repo: string, one: string, other: string): Promise<string> {
  return one === other ? one : (await gitCached(repo, ['merge-base', one, other])).trim()
}

export async function isAncestor(repo: string, commit: string, of: string): Promise<boolean> {
  return (await mergeBase(repo, of, commit)) === commit
}

/** Returns 0 if git can't tell. */
export async function countCommits(repo: string, from: string, to: string): Promise<number> {
  if (from === to) return 0
  return Number.parseInt(await gitCached(repo, ['rev-list', '--count', `${from}..${to}`]), 10) || 0
}
