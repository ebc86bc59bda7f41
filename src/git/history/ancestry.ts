import { gitCached } from './ask-once.ts'

// Both commits are given by their full ids.

/** The latest commit that two commits have in common; '' without one. */
export async function mergeBase(repo: string, one: string, other: string): Promise<string> {
  return one === other ? one : (await gitCached(repo, ['merge-base', one, other])).trim()
}

export async function isAncestor(repo: string, commit: string, of: string): Promise<boolean> {
  return (await mergeBase(repo, of, commit)) === commit
}

/** How many commits `to` has that `from` lacks; 0 when git can't tell. */
export async function countCommits(repo: string, from: string, to: string): Promise<number> {
  if (from === to) return 0
  return Number.parseInt(await gitCached(repo, ['rev-list', '--count', `${from}..${to}`]), 10) || 0
}
