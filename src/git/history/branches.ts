import { git, IN_CHECKS } from '../run/run-git.ts'

const BRANCHES = ['refs/heads', 'refs/remotes/origin']

/** Returns the commits of local branches and of origin's, by full ref. Rejects with git's error. */
export function readBranches(repo: string): Promise<Map<string, string>> {
  return list(repo, [])
}

export function branchesWith(repo: string, commit: string): Promise<Map<string, string>> {
  return list(repo, [`--contains=${commit}`])
}

async function list(repo: string, filters: string[]): Promise<Map<string, string>> {
  return parseBranches(
    await git(repo, ['for-each-ref', '--format=%(objectname) %(refname)', ...filters, ...BRANCHES], IN_CHECKS),
  )
}

/** Parses lines with a commit id, a space and a full ref. */
export function parseBranches(text: string): Map<string, string> {
  const lines = text.split('\n').filter(Boolean)
  return new Map(
    lines.map((line) => {
      const at = line.indexOf(' ')
      return [line.slice(at + 1), line.slice(0, at)]
    }),
  )
}
