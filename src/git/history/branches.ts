import { gitWithTimeout } from '../run/run-git.ts'

const BRANCHES = ['refs/heads', 'refs/remotes/origin']

/**
 * The commit of every local branch and of every branch of origin, by full ref and in the order of their names; rejects when
 * git can't tell.
 */
export function readBranches(repo: string): Promise<Map<string, string>> {
  return list(repo, [])
}

/** Those branches whose history holds `commit`. */
export function branchesWith(repo: string, commit: string): Promise<Map<string, string>> {
  return list(repo, [`--contains=${commit}`])
}

/** Those branches whose commit `head` has in its history, and `main` hasn't. */
export function unmergedBranches(repo: string, head: string, main: string): Promise<Map<string, string>> {
  return list(repo, [`--merged=${head}`, `--no-merged=${main}`])
}

async function list(repo: string, filters: string[]): Promise<Map<string, string>> {
  return parseBranches(
    await gitWithTimeout(repo, ['for-each-ref', '--format=%(objectname) %(refname)', ...filters, ...BRANCHES]),
  )
}

/** Reads lines of a commit id, a blank and a full ref. */
export function parseBranches(text: string): Map<string, string> {
  const lines = text.split('\n').filter(Boolean)
  return new Map(
    lines.map((line) => {
      const at = line.indexOf(' ')
      return [line.slice(at + 1), line.slice(0, at)]
    }),
  )
}
